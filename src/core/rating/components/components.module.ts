import { CoreRatingAggregateComponent } from './aggregate/aggregate';
import { CoreRatingRateComponent } from './rate/rate';

/** What activities let users rate with. */
export const CoreRatingComponentsModule = [CoreRatingAggregateComponent, CoreRatingRateComponent] as const;
