/**
 * Rewrites style rules so that they only match inside what `prefix` matches. The web view itself reads them first, so no
 * trick in the text gets a rule past its limit.
 */
export function limitRules(css: string, prefix: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  limit(sheet, prefix);

  return Array.from(sheet.cssRules, ({ cssText }) => cssText).join('\n');
}

function limit(group: CSSStyleSheet | CSSGroupingRule, prefix: string): void {
  for (let index = group.cssRules.length - 1; index >= 0; index--) {
    const rule = group.cssRules[index];

    if (rule instanceof CSSStyleRule) {
      rule.selectorText = splitSelectors(rule.selectorText)
        .map((selector) => `${prefix} ${withoutPage(selector)}`)
        .join(', ');
      limitInner(rule);
    } else if (rule instanceof CSSGroupingRule) {
      limit(rule, prefix);
    } else if (!(rule instanceof CSSKeyframesRule || rule instanceof CSSFontFaceRule)) {
      // Those two match nothing by themselves; of the others nobody knows.
      group.deleteRule(index);
    }
  }
}

/** A rule's own rules stay with its elements, unless they speak of all others, as in ":not(&)". */
function limitInner(group: CSSStyleRule | CSSGroupingRule): void {
  for (let index = (group.cssRules?.length ?? 0) - 1; index >= 0; index--) {
    const rule = group.cssRules[index];

    if (rule instanceof CSSStyleRule && /\(.*&/s.test(rule.selectorText)) {
      group.deleteRule(index);
    } else if (rule instanceof CSSStyleRule || rule instanceof CSSGroupingRule) {
      limitInner(rule);
    }
  }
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
