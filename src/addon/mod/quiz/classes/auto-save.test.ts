// @vitest-environment jsdom
import { NgZone } from '@angular/core';
import { afterEach, expect, test, vi } from 'vitest';

import { CoreLoggerProvider } from '@providers/logger';
import type { CoreNavigatorProvider } from '@providers/nav/navigator';

import { createServices } from '../../../../testing/services';
import type { AddonModQuizRecord } from '../server';
import { AddonModQuizAutoSave } from './auto-save';

afterEach(() => vi.useRealTimers());

test('that answers wait on the device is told once, when no dialog is open and nobody types', async () => {
  vi.useFakeTimers();
  const services = createServices();
  const openPopover = vi.fn(() => new Promise(() => undefined));
  const autoSave = new AddonModQuizAutoSave(
    document.body,
    'button',
    { store: async () => false, save: async () => false, isNearlyOver: () => false, comeBack: () => undefined },
    services.get(CoreLoggerProvider),
    { openPopover } as Partial<CoreNavigatorProvider> as CoreNavigatorProvider,
    services.get(NgZone),
  );
  autoSave.startCheckChangesProcess({ autosaveperiod: 1 } as AddonModQuizRecord);
  const cover = (name: string) => document.documentElement.appendChild(document.createElement(name));

  const loading = cover('ion-loading');
  await autoSave.save();
  await vi.advanceTimersByTimeAsync(1000);
  loading.remove();
  await vi.advanceTimersByTimeAsync(100);
  const alert = cover('ion-alert');
  await vi.advanceTimersByTimeAsync(1000);
  alert.remove();
  // Its field has the focus again.
  const field = document.body.appendChild(document.createElement('input'));
  field.focus();
  await vi.advanceTimersByTimeAsync(1000);
  expect(openPopover).not.toHaveBeenCalled();
  field.blur();
  await vi.advanceTimersByTimeAsync(5000);
  expect(openPopover).toHaveBeenCalledOnce();
  autoSave.stopCheckChangesProcess();
});
