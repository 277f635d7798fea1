/**
 * Rewrites style rules so that they only match inside what `prefix` matches. The web view reads them, so whatever it
 * would not understand is gone, and no trick in the text gets a rule past its limit.
 */
export function limitRules(css: string, prefix: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);

  return limit(sheet.cssRules, prefix);
}

function limit(rules: CSSRuleList, prefix: string): string {
  return Array.from(rules, (rule) => {
    if (rule instanceof CSSStyleRule) {
      const selectors = splitSelectors(rule.selectorText).map((selector) => `${prefix} ${withoutPage(selector)}`.trim());

      return `${selectors.join(', ')} { ${rule.cssText.slice(rule.selectorText.length).replace(/^\s*{|}\s*$/g, '')} }`;
    }
    if (rule instanceof CSSMediaRule || rule instanceof CSSSupportsRule) {
      return `${rule.cssText.slice(0, rule.cssText.indexOf('{'))} { ${limit(rule.cssRules, prefix)} }`;
    }

    // Animations and typefaces match nothing by themselves.
    return rule instanceof CSSKeyframesRule || rule instanceof CSSFontFaceRule ? rule.cssText : '';
  }).join('\n');
}

/** Commas within brackets and quotes belong to one selector. */
function splitSelectors(text: string): string[] {
  return text.match(/(?:[^,("'\[]|\((?:[^()]|\([^()]*\))*\)|\[[^\]]*\]|"[^"]*"|'[^']*')+/g)?.map((part) => part.trim()) ?? [];
}

/** The page that a site's rules speak of is the container here. */
function withoutPage(selector: string): string {
  return selector.replace(/^(html|body|:root)\b(\s+body\b)?\s*/i, '');
}
