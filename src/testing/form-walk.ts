import { type Injector, type Type, runInInjectionContext } from '@angular/core';
import { expect } from 'vitest';

import { CoreForm, type CoreFormOptions } from '@components/form/core-form';
import type { CoreFeature } from '@providers/features';
import { isWaiting } from '@providers/offline/item';
import type { PracticeSite } from '@site/server';

import { walkOffline } from './offline-walk';

/** One text of the site that several people write at the same time. */
export class SharedText {
  /** What the site has had, in its order. */
  private readonly history: string[];
  /** By text: what its writer had seen by then. */
  private readonly seen = new Map<string, Set<string>>();
  private readonly saved = new Set<string>();

  /** @param read What the site has now. */
  constructor(
    site: PracticeSite,
    private readonly read: () => unknown,
  ) {
    this.history = [this.now];
    const perform = site['perform'].bind(site);
    site['perform'] = async (...call) => {
      this.look();
      try {
        return await perform(...call);
      } finally {
        this.look();
      }
    };
  }

  get now(): string {
    return plain(this.read());
  }

  begin(text: string, seen: Iterable<unknown>): void {
    this.seen.set(text, new Set([...(this.seen.get(text) ?? []), ...[...seen].map(plain)]));
  }

  save(text: string): void {
    this.saved.add(text);
  }

  /** @param left The texts that are still on the devices. */
  expectNothingLost(left: unknown[]): void {
    this.look();
    expect(this.history.length).toBeGreaterThan(2);
    this.history.slice(1).forEach((text, index) => {
      const before = this.history[index];
      expect(!before || this.follows(text, before), `"${text}" replaces "${before}", which its writer never saw`).toBe(
        true,
      );
    });
    const ends = [...this.history, ...left.map(plain), ...this.saved];
    for (const text of this.saved) {
      const isThere = this.history.includes(text) || left.map(plain).includes(text);
      expect(isThere || ends.some((end) => end !== text && this.follows(end, text)), `"${text}" is lost`).toBe(true);
    }
  }

  private look(): void {
    if (this.now !== this.history.at(-1)) {
      this.history.push(this.now);
    }
  }

  /** Whoever wrote the one has seen the other, or something that was written after that. */
  private follows(text: string, other: string, known = new Set<string>()): boolean {
    if (known.has(text)) {
      return false;
    }
    known.add(text);
    const seen = [...(this.seen.get(text) ?? [])];

    return seen.includes(other) || seen.some((before) => this.follows(before, other, known));
  }
}

interface FormWalk<Work extends object> {
  site: PracticeSite;
  feature: CoreFeature;
  username: string;
  offline: Type<CoreFormOptions<Work>['offline']>;
  steps: number;
  /** What a page begins its form with. */
  read(services: Injector, siteId: string): Promise<Work>;
  textIn(work: Work): unknown;
  write(work: Work, text: string): void;
  onSite(): unknown;
  /** A colleague writes the same. */
  change(text: string): void;
}

/** Two devices and a colleague change the same record, the devices through forms, while everything goes wrong that can. */
export async function walkForms<Work extends object>(walk: FormWalk<Work>): Promise<void> {
  const { site, textIn } = walk;
  const shared = new SharedText(site, walk.onSite);
  const busy = new WeakSet<Injector>();
  let number = 0;

  const left = await walkOffline({
    site,
    users: [walk.username],
    steps: walk.steps,
    features: [walk.feature],
    act: async ({ services, siteId, device, random }) => {
      if (random() < 0.15) {
        const text = `Colleague ${++number}`;
        shared.begin(text, [shared.now]);
        walk.change(text);

        return;
      }
      if (busy.has(services)) {
        return;
      }
      busy.add(services);
      const pause = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, random() * 6));
      let isSaved = false;
      const form = runInInjectionContext(
        services,
        () =>
          new CoreForm<Work>({ offline: services.get(walk.offline), saved: () => void (isSaved = true), patience: 20 }),
      );
      const begin = async (): Promise<void> => {
        const askedAt = performance.now();
        await form.begin({ value: await walk.read(services, siteId), askedAt });
      };
      const shown = (): unknown[] => [textIn(form.value), ...Object.values(form.problem?.theirs ?? {})];
      try {
        await begin();
        const known = new Set(shown());
        for (let round = 0; round < 3 && !isSaved; round++) {
          if (random() < 0.2) {
            await begin();
          }
          shown().forEach((text) => known.add(text));
          const text = `Device ${device}: ${++number}`;
          shared.begin(text, known);
          walk.write(form.value, text);
          form.noticeChanges();
          if (random() < 0.3) {
            await pause();
          }
          if (random() < 0.1) {
            break;
          }
          // What has come meanwhile stands there, too.
          shown().forEach((other) => known.add(other));
          shared.begin(text, known);
          // What is only a draft may go with the application.
          if ((await form.save()) || (form.isWaiting && !form.isChanged)) {
            shared.save(text);
          }
          shown().forEach((other) => known.add(other));
          Object.keys(form.problem?.theirs ?? {}).forEach((path) => form.keepMine(path));
        }
      } finally {
        form.end();
        busy.delete(services);
      }
    },
  });

  // An application that ends may leave a draft of what the site has.
  expect(left.filter(isWaiting)).toEqual([]);
  const works: (Work | undefined)[] = left.flatMap(({ work, draft }) => [work, draft?.work]);
  shared.expectNothingLost(works.filter((work) => !!work).map(textIn));
}

function plain(markup: unknown): string {
  return String(markup ?? '')
    .replace(/<[^>]+>/g, '')
    .trim();
}
