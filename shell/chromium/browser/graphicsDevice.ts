import type { GraphicsDevice } from '../../contract';
import type { DevToolsSession } from './devToolsConnection';

const SOFTWARE = /swiftshader|llvmpipe|softpipe|software|basic render/i;

/**
 * What a browser draws with, as it says itself: what the machine has is no proof, since each browser may fall back to
 * its own software renderer. Null when it doesn't know.
 */
export async function readGraphicsDevice(browser: DevToolsSession): Promise<GraphicsDevice | null> {
  const { gpu } = await browser.send('SystemInfo.getInfo');
  const name = String(gpu.auxAttributes?.glRenderer || gpu.devices[0]?.deviceString || '');
  return name ? { name, isSoftware: SOFTWARE.test(name) } : null;
}
