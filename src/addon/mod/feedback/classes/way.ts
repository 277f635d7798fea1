import type { AddonModFeedbackItemRecord } from '../server';

/** A text, a number, the number of a choice from 1 on, or those of several. */
export type AddonModFeedbackAnswer = number | number[] | string | null;
/** By the ids of the items. */
export type AddonModFeedbackAnswers = Record<string, AddonModFeedbackAnswer>;

type Item = AddonModFeedbackItemRecord;

/** Where a form leads and what it takes. Sites and devices go by the same rules, so that nobody is led astray offline. */
export class AddonModFeedbackWay {
  /** Without the breaks between them. */
  readonly pages: Item[][] = [[]];

  constructor(private readonly items: Item[]) {
    for (const item of items) {
      if (item.typ === 'pagebreak') {
        this.pages.push([]);
      } else {
        this.pages.at(-1)!.push(item);
      }
    }
  }

  /** What a page asks for after these answers. */
  itemsOf(page: number, answers: AddonModFeedbackAnswers): Item[] {
    return (this.pages[page] ?? []).filter((item) => this.isOnWay(item, answers));
  }

  /** Pages that ask for nothing are passed over. Nothing at the end, or at the beginning. */
  findPage(from: number, step: -1 | 1, answers: AddonModFeedbackAnswers): number | undefined {
    let page = from + step;
    while (this.pages[page] && !this.itemsOf(page, answers).length) {
      page += step;
    }

    return this.pages[page] && page;
  }

  /** A page that asks for something, in place of one that doesn't or is gone: the questions may have changed. */
  nearestPage(page: number, answers: AddonModFeedbackAnswers): number {
    const place = Math.min(page, this.pages.length);

    return this.findPage(place - 1, 1, answers) ?? this.findPage(place, -1, answers) ?? 0;
  }

  /** Without what was answered on a way that the user has left since. */
  answersOnWay(answers: AddonModFeedbackAnswers): AddonModFeedbackAnswers {
    const found = this.items.filter((item) => hasAnswer(answers[item.id]) && this.isOnWay(item, answers));

    return Object.fromEntries(found.map(({ id }) => [id, answers[id]]));
  }

  private isOnWay({ dependitem, dependvalue }: Item, answers: AddonModFeedbackAnswers): boolean {
    if (!dependitem) {
      return true;
    }
    const asked = this.items.find(({ id }) => id === dependitem);

    return (
      !!asked && this.isOnWay(asked, answers) && textsOf(asked, answers[asked.id]).includes(String(dependvalue ?? ''))
    );
  }
}

/** 0 is an answer. */
export function hasAnswer(answer: AddonModFeedbackAnswer | undefined): boolean {
  return Array.isArray(answer) ? answer.length > 0 : String(answer ?? '').trim() !== '';
}

/** What an answer says: the choices themselves in place of their numbers. */
export function textsOf(item: Item, answer: AddonModFeedbackAnswer | undefined): string[] {
  if (!hasAnswer(answer)) {
    return [];
  }

  return item.typ === 'multichoice'
    ? [answer].flat().map((choice) => item.choices[Number(choice) - 1] ?? '')
    : [String(answer)];
}

export function problemOf(
  item: Item,
  answer: AddonModFeedbackAnswer | undefined,
): 'missing' | 'nonumber' | 'range' | undefined {
  const { typ, required, rangefrom, rangeto, maxlength } = item;
  if (typ === 'label' || typ === 'captcha') {
    return undefined;
  }
  if (!hasAnswer(answer)) {
    return required ? 'missing' : undefined;
  }
  if (typ === 'numeric') {
    const number = Number(answer);

    if (!Number.isFinite(number)) {
      return 'nonumber';
    }

    return number >= (rangefrom ?? -Infinity) && number <= (rangeto ?? Infinity) ? undefined : 'range';
  }
  const isKnown =
    typ === 'multichoice'
      ? Array.isArray(answer) === (item.choicekind === 'c') &&
        [answer].flat().every((choice) => !!item.choices[Number(choice) - 1])
      : !maxlength || String(answer).length <= maxlength;

  return isKnown ? undefined : 'range';
}
