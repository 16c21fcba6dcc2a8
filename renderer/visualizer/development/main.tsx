// The visualizer alone on a page, with music of its own: `node tools/visualizer.mjs` opens it.
import { createRoot } from 'react-dom/client';
import { getAudioSession } from '../../audio/getAudioSession';
import { BareVisualizer } from './BareVisualizer';
import { createGeneratedMusic } from './generatedMusic';

const options = new URLSearchParams(location.search);
createRoot(document.getElementById('root')!).render(<BareVisualizer forceWebGL={options.has('webgl')} />);

const session = getAudioSession();
const track = options.get('track') ?? URL.createObjectURL(createGeneratedMusic());
await session.loadAudio(track);
if (!options.has('silent')) await session.playPauseAudio();
addEventListener('keydown', ({ key }) => {
  if (key === ' ') void session.playPauseAudio();
});
