const BESIDE = /^[~+]/;
/** The addresses of a site's files hold the user's key. Rules that ask for them could tell it, letter by letter. */
const ASKS_FOR_ADDRESS = /\[(?:[^\]=]*[^\]=a-z\d])?(?:src|srcset|href|poster|data|style)(?=[\s\]=~|^$*])/i;
const ESCAPE = /\\(?:([\da-f]{1,6})(?:\r\n|\s)?|\r\n|([^]))/gi;
const LETTERS_OF_FILE = /data:[\w/+.-]*(?:;[\w=-]+)*;base64,[a-z\d+/=]*/gi;
const ADDRESS = /(?:https?:|[\\/]{2})[^"')]*/gi;
/** Pictures in the rules themselves name their language by such an address, and nobody asks for it. */
const LANGUAGES = 'http://www.w3.org/';

/**
 * Rewrites style rules so that they only match inside what `prefix` matches, and load files only from `siteUrl`. The web
 * view itself reads them first, so no trick in the text gets a rule past its limit.
 */
export function limitRules(css: string, prefix: string, siteUrl = ''): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  limit(sheet, prefix);
  limitFiles(sheet, siteUrl);

  return Array.from(sheet.cssRules, ({ cssText }) => cssText).join('\n');
}

function limit(group: CSSStyleSheet | CSSGroupingRule, prefix: string): void {
  for (let index = group.cssRules.length - 1; index >= 0; index--) {
    const rule = group.cssRules[index];

    if (rule instanceof CSSStyleRule) {
      const selectors = splitSelectors(rule.selectorText).map(withoutPage);
      // What stands beside the page would stand beside the container here.
      const inside = selectors.filter((selector) => !BESIDE.test(selector));
      if (inside.length) {
        rule.selectorText = inside.map((selector) => `${prefix} ${selector}`).join(', ');
        limitInner(rule, inside.includes(''));
      } else {
        group.deleteRule(index);
      }
    } else if (rule instanceof CSSGroupingRule) {
      limit(rule, prefix);
    } else if (!(rule instanceof CSSKeyframesRule || rule instanceof CSSFontFaceRule)) {
      // Those two match nothing by themselves; of the others nobody knows.
      group.deleteRule(index);
    }
  }
}

/**
 * A rule's own rules stay with its elements, unless they speak of all others, as in ":not(&)", or have a scope of their
 * own. Those of the whole container must not speak of what stands beside it.
 */
function limitInner(group: CSSStyleRule | CSSGroupingRule, isContainer: boolean): void {
  const leaves = isContainer ? /\(.*&|[~+]/s : /\(.*&/s;
  for (let index = (group.cssRules?.length ?? 0) - 1; index >= 0; index--) {
    const rule = group.cssRules[index];

    if (rule instanceof CSSStyleRule ? leaves.test(rule.selectorText) : /^@scope/i.test(rule.cssText)) {
      group.deleteRule(index);
    } else if (rule instanceof CSSStyleRule || rule instanceof CSSGroupingRule) {
      limitInner(rule, isContainer);
    }
  }
}

/** Takes out what loads something from elsewhere, or could tell somebody what addresses there are. */
function limitFiles(group: { cssRules: CSSRuleList; deleteRule(index: number): void }, siteUrl: string): void {
  for (let index = group.cssRules.length - 1; index >= 0; index--) {
    const rule = group.cssRules[index];
    const { selectorText = '', start, end, style } = rule as CSSStyleRule & { start?: string; end?: string };
    const isOfElements = !(rule instanceof CSSKeyframesRule || rule instanceof CSSFontFaceRule);

    if (
      isOfElements
        ? ASKS_FOR_ADDRESS.test(`${selectorText}${start ?? ''}${end ?? ''}`.replace(/"(?:\\[^]|[^"\\])*"/g, ''))
        : leadsAway(rule.cssText, siteUrl)
    ) {
      group.deleteRule(index);
    } else if (isOfElements) {
      for (const name of Array.from(style ?? [])) {
        // A part of what is still to be worked out has no value of its own.
        const value = style.getPropertyValue(name) || style.cssText;
        if ((name.startsWith('--') || value.includes('(')) && leadsAway(value, siteUrl)) {
          style.removeProperty(name);
        }
      }
      if ('cssRules' in rule) {
        limitFiles(rule as CSSGroupingRule, siteUrl);
      }
    }
  }
}

/** Values with variables stand there as their author has written them, with all escapes. */
function leadsAway(value: string, siteUrl: string): boolean {
  const text = value
    .replace(ESCAPE, (_, code?: string, letter = '') =>
      code ? String.fromCodePoint(Math.min(parseInt(code, 16), 0x10ffff)) : letter.trim() && letter,
    )
    // The web view reads addresses without them.
    .replace(/[\t\n\r]/g, '')
    .replace(LETTERS_OF_FILE, '');
  const own = `${siteUrl.replace(/\/+$/, '')}/`.toLowerCase();

  return (text.match(ADDRESS) ?? []).some((address) => {
    const start = address.toLowerCase();

    return !(start.startsWith(LANGUAGES) || (siteUrl && start.startsWith(own) && !/(?:\.|%2e){2}/.test(start)));
  });
}

/** Commas within brackets and quotes belong to one selector. */
function splitSelectors(list: string): string[] {
  const selectors = [''];
  let depth = 0;
  for (const [part] of list.matchAll(/"(?:\\.|[^"])*"|\\.|[^"\\]/gs)) {
    depth += '(['.includes(part) ? 1 : ')]'.includes(part) ? -1 : 0;
    if (part === ',' && !depth) {
      selectors.push('');
    } else {
      selectors[selectors.length - 1] += part;
    }
  }

  return selectors.map((selector) => selector.trim());
}

/** The page that a site's rules speak of is the container here. */
function withoutPage(selector: string): string {
  return selector.replace(/^(?:(?:html|body|:root)(?:\s+|$))+/i, '');
}
