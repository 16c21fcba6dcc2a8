import { expect, test } from 'vitest';
import { resolveDesktopRendererLocations } from './rendererLocations';

const locate = (devServerUrl?: string) =>
  resolveDesktopRendererLocations('/opt/tessel/desktop', devServerUrl);

test('pages lie beside the program, or on a server of this machine while they are worked on', () => {
  expect(locate()).toMatchObject({ main: 'file:///opt/tessel/renderer/index.html', devServerUrl: undefined });
  for (const server of ['http://localhost:5173', 'http://127.0.0.1:80', 'http://[::1]:5173/pages/'])
    expect(locate(server).outputStage).toBe(new URL('output-stage.html', server).href);
});

test.each([
  'https://localhost:5173',
  'file:///tmp/pages/',
  'javascript:localhost',
  'localhost:5173',
  'http://',
  'http://user@localhost:5173',
  'http://:secret@localhost:5173',
  'http://localhost@evil.example',
  'http://localhost.evil.example',
  'http://evil.example#localhost',
  'http://localhost.',
  'http://127.0.0.1.evil.example',
  'http://127.0.0.2',
  'http://0.0.0.0:5173',
  'http://192.168.0.7:5173',
  'http://[::ffff:127.0.0.1]:5173',
])('pages from %s are refused', (address) => {
  expect(() => locate(address)).toThrow('Desktop development renderer must use loopback HTTP.');
});
