const BESIDE = /^[~+]/;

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
