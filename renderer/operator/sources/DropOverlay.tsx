import { describeDropOverlay } from './audioFileDrop';
import { SOURCE_PICKER_ICONS } from './icons';

const { DropIcon } = SOURCE_PICKER_ICONS;

/** Says over the whole window what a drop would do, while files hang over it. */
export function DropOverlay(props: Parameters<typeof describeDropOverlay>[0]) {
  const { title, text } = describeDropOverlay(props);
  return (
    <div className="source-drop-overlay">
      <span className="source-drop-mark">
        <DropIcon />
      </span>
      <strong>{title}</strong>
      {text && <span>{text}</span>}
    </div>
  );
}
