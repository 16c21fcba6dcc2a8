import { expect, test } from 'vitest';
import './theme.css';

/** The colours that the theme names at its root, in these rules. */
function readColours(rules: Iterable<CSSRule>): string[] {
  const root = [...rules].find((rule) => rule instanceof CSSStyleRule && rule.selectorText === ':root');
  const { style } = root as CSSStyleRule;
  return [...style].filter((name) => CSS.supports('color', style.getPropertyValue(name))).sort();
}

test('where people choose the colours, every one of ours becomes one of theirs', () => {
  const rules = [...document.styleSheets].flatMap(({ cssRules }) => [...cssRules]);
  const chosen = rules.find(
    (rule) => rule instanceof CSSMediaRule && rule.conditionText === '(forced-colors: active)',
  );
  expect(readColours(rules)).toContain('--ink');
  expect(readColours((chosen as CSSMediaRule).cssRules)).toEqual(readColours(rules));
});
