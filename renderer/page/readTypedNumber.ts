const isDigit = (character: string) => /\p{Nd}/u.test(character);

/** Digits stand in rows from zero to nine, one row after the other where a script has several. */
function readDigit(digit: string): string {
  const place = digit.codePointAt(0)!;
  let before = 0;
  while (isDigit(String.fromCodePoint(place - before - 1))) before++;
  return `${before % 10}`;
}

/** The text with the digits of every script written as 0 to 9. */
export const writePlainDigits = (text: string): string => text.replace(/\p{Nd}/gu, readDigit);

/** What others type for a point, a comma and a minus. */
const SIGNS: Readonly<Record<string, string>> = { '．': '.', '٫': '.', '，': ',', '－': '-', '−': '-' };

/** One number, whatever stands behind it; a second one makes it a list, or a number with its thousands set apart. */
const TYPED_NUMBER = /^\s*([+-]?(?:\d+(?:[.,]\d*)?|[.,]\d+)(?:e[+-]?\d+)?)\D*$/i;

/** Reads what somebody typed or pasted, with a point or a comma as decimal sign; null when it is no number. */
export function readTypedNumber(text: string): number | null {
  const plainText = writePlainDigits(text).replace(/\D/gu, (sign) => SIGNS[sign] ?? sign);
  const number = Number(TYPED_NUMBER.exec(plainText)?.[1]?.replace(',', '.') ?? Number.NaN);
  return Number.isFinite(number) ? number : null;
}
