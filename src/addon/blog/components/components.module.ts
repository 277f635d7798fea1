/*
 * Bundles the list of blog entries for pages to import.
 */
import { AddonBlogEntriesComponent } from './entries/entries';

export const AddonBlogComponentsModule = [AddonBlogEntriesComponent] as const;
