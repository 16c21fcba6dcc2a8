import { describe, expect, test } from 'vitest';
import { sanitizeSupportString, sanitizeWrittenText } from './redactText';
import { sanitizeCrashReportEvent, sanitizeEventMetadata, sanitizeSupportValue } from './redactValue';

describe('a text', () => {
  test.each([
    // Credentials.
    ['Authorization: Bearer abc.def next', 'authorization=[redacted] next'],
    ['authorization=abc, x', 'authorization=[redacted], x'],
    ['Authorization: Basic dXNlcjpwYXNz', 'authorization=[redacted]'],
    ['sent bearer abc', 'sent Bearer [redacted]'],
    ['Basic dXNlcjpwYXNz and basic functionality', 'Basic [redacted] and basic functionality'],
    ['eyJhbGciOiJI.eyJzdWIiOiIx.dBjftJeZ4CVP', '[redacted]'],
    ['password: "hunter2" x', 'password=[redacted]" x'],
    ['api-key=1 apikey=2 api_key=3', 'api-key=[redacted] apikey=2 api_key=[redacted]'],
    ['access_token=x', 'access_token=[redacted]'],
    ['Cookie: a=1; b=2; c=3', 'Cookie=[redacted]'],
    ['{"a":1,"password":"two \\"words\\"","b":2}', '{"a":1,"password":"[redacted]","b":2}'],
    ['{"set-cookie":["a=1; Path=/","b=2"],"n":3}', '{"set-cookie":"[redacted]","n":3}'],
    // Addresses.
    ['at https://Host.example/a?b=1', 'at https://Host.example/a?b=1'],
    ['https://Host.example/?a=1&Token=x&c=2', 'https://host.example/?a=1&Token=%5Bredacted%5D'],
    ['rtmp://jane:pass@host.example/live', 'rtmp://[redacted]@host.example/live'],
    // Paths.
    ['(/Users/jane/x.wav, /opt/x)', '([local-path], /opt/x)'],
    ['open /home/Jane Doe/My Music/A Song.wav failed', 'open [local-path] failed'],
    ["open '/home/Jane Doe'", "open '[local-path]'"],
    ['/tmp/a.log and /var/b.log are full', '[local-path] and [local-path] are full'],
    ['C:\\Users\\Jane Doe\\a song.wav is gone\nnext', '[local-path]\nnext'],
    ['file:///home/jane/x.js:3:4 in draw', 'file://[local-path] in draw'],
    ...['/run/media/jane/Disk/a', '/media/jane/a', '/mnt/songs/a', '/root/a'].map((path) => [
      `open ${path}`,
      'open [local-path]',
    ]),
  ])('%s', (text, expected) => {
    expect(sanitizeSupportString(text)).toBe(expected);
  });

  test.each([
    [
      'I started it from /home/jane/Apps and it went black after 1.5 seconds, every time.',
      'I started it from [local-path] and it went black after 1.5 seconds, every time.',
    ],
    ['C:\\Users\\Jane Doe\\Tessel.exe shows nothing. 2.0 did.', '[local-path] shows nothing. 2.0 did.'],
    ['/home/Jane Doe/song.wav stutters, password: hunter2', '[local-path] stutters, password=[redacted]'],
  ])('that somebody has written: %s', (text, expected) => {
    expect(sanitizeWrittenText(text)).toBe(expected);
  });
});

describe('a value', () => {
  test('loses every text below a secret key, and keeps its numbers', () => {
    expect(
      sanitizeSupportValue({
        monkey: 'x',
        keyboardLayout: 3,
        tokens: ['a', { deeper: ['b', true] }],
        _private: 1,
        $type: 2,
        gone: undefined,
        odd: [Number.NaN, () => 1, 1n],
      }),
    ).toEqual({
      monkey: '[redacted]',
      keyboardLayout: 3,
      tokens: ['[redacted]', { deeper: ['[redacted]', true] }],
      gone: null,
      odd: [null, null, null],
    });
  });

  test('is neither deeper nor broader than it may be', () => {
    const nest = (levels: number): unknown => (levels === 0 ? 'end' : [nest(levels - 1)]);
    expect(JSON.stringify(sanitizeSupportValue(nest(12)))).toContain('end');
    expect(JSON.stringify(sanitizeSupportValue(nest(13)))).toContain('[max-depth]');
    expect(sanitizeSupportValue(Array(90).fill(1))).toHaveLength(80);
    const entries = Array.from({ length: 161 }, (_, index) => [`${index < 160 ? '_' : ''}n${index}`, 1]);
    expect(sanitizeSupportValue(Object.fromEntries(entries))).toEqual({});
  });

  test('is cut further for an event', () => {
    const metadata = sanitizeEventMetadata({
      text: 'x'.repeat(300),
      list: Array(13).fill(0),
      deep: [[[['in']]], [[[['out']]]]],
    });
    expect(metadata).toEqual({
      text: `${'x'.repeat(240)}...`,
      list: Array(12).fill(0),
      deep: [[[['[max-depth]']]], [[['[max-depth]']]]],
    });
    expect(sanitizeEventMetadata(undefined)).toBeNull();
  });

  test('that can’t be read is never sent', () => {
    const event = {
      get message(): string {
        throw new Error('unreadable');
      },
    };
    expect(sanitizeCrashReportEvent(event)).toBeNull();
  });
});
