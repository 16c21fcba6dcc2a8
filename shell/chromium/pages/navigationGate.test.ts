import { expect, test } from 'vitest';
import type { DevToolsSession } from '../browser/devToolsConnection';
import { createNavigationGate } from './navigationGate';

const HOME = 'http://app.example/index.html';

test('what the application loads passes once, and a page that goes there by itself is asked about', async () => {
  const asked: string[] = [];
  const answers: string[] = [];
  let pause = (_: object) => {};
  const session = {
    on: (_: string, listener: typeof pause) => (pause = listener),
    async send(method: string, { url }: { url?: string }) {
      if (method === 'Page.navigate') request(url!);
      else if (method !== 'Fetch.enable') answers.push(method);
      return {};
    },
  } as unknown as DevToolsSession;
  const request = (url: string, frameId = 'main') =>
    pause({ requestId: '1', request: { url: url.split('#')[0] }, frameId });
  const gate = createNavigationGate((address) => {
    asked.push(address);
    return false;
  });
  await gate.follow(session, 'main');
  await gate.navigate(session, `${HOME}#top`);
  request(HOME, 'a frame within');
  expect([answers, asked]).toEqual([['Fetch.continueRequest', 'Fetch.continueRequest'], []]);
  request(HOME);
  expect([answers[2], asked]).toEqual(['Fetch.failRequest', [HOME]]);
});
