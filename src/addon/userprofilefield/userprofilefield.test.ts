import { FormGroup } from '@angular/forms';
import { expect, test } from 'vitest';

import { CoreUserProfileFieldDelegate } from '@core/user/providers/profile-field-delegate';
import { CoreFeaturesProvider } from '@providers/features';

import { createServices, inServices, useKeysAsTexts } from '../../testing/services';
import { AddonUserProfileFieldDatetimeComponent } from './kinds/datetime';
import { AddonUserProfileFieldModule } from './userprofilefield.module';

test('the values of a form are sent as the site takes them', async () => {
  const services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonUserProfileFieldModule]);
  const fields = [
    { datatype: 'datetime', shortname: 'birthday' },
    { type: 'datetime', shortname: 'exam', includetime: 1 },
    { datatype: 'datetime', shortname: 'unknown' },
    { datatype: 'checkbox', shortname: 'news' },
    { datatype: 'text', shortname: 'house' },
    { datatype: 'retinascan', shortname: 'eye' },
  ];
  const values = {
    profile_field_birthday: '2008-02-29',
    profile_field_exam: '2026-05-04T09:30',
    profile_field_unknown: '',
    profile_field_news: false,
  };

  const data = await services.get(CoreUserProfileFieldDelegate).getDataForFields(fields, true, 'email', values);
  expect(data.map(({ name, value }) => [name, value])).toEqual([
    // A calendar day is the same one everywhere on earth.
    ['profile_field_birthday', Date.UTC(2008, 1, 29, 12) / 1000],
    ['profile_field_exam', new Date(2026, 4, 4, 9, 30).getTime() / 1000],
    ['profile_field_unknown', 0],
    ['profile_field_news', '0'],
    ['profile_field_house', ''],
  ]);
});

test('a date that has to be given is missing at first', () => {
  const field = inServices(createServices(), () => new AddonUserProfileFieldDatetimeComponent());
  const form = new FormGroup({});
  Object.assign(field, { form, edit: true, field: { shortname: 'birthday', required: 1, defaultdata: '0' } });
  field.ngOnInit();

  expect(form.valid).toBe(false);
});
