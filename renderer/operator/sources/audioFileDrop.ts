import { useEffect, useRef, useState } from 'react';
import { nameWithinSentence } from './liveSource';

const AUDIO_FILE_EXTENSIONS: readonly string[] = Object.freeze([
  'aac',
  'aif',
  'aiff',
  'flac',
  'm4a',
  'mp3',
  'oga',
  'ogg',
  'opus',
  'wav',
  'webm',
]);

/** For the file chooser: what plays when it is dropped can be chosen, too. */
export const ACCEPTED_AUDIO = [
  'audio/*',
  ...AUDIO_FILE_EXTENSIONS.map((extension) => `.${extension}`),
].join();

function isAudioFile({ type, name }: File): boolean {
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  return type.startsWith('audio/') || AUDIO_FILE_EXTENSIONS.includes(extension);
}

const isFileDrag = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') === true;

/** How many of the dragged files may be sound; a file without a type is known only when it is dropped. */
function countDraggedAudioItems({ dataTransfer }: DragEvent): number {
  const items = [...(dataTransfer?.items ?? [])];
  return items.filter(({ kind, type }) => kind === 'file' && (type === '' || type.startsWith('audio/')))
    .length;
}

/** Takes songs that are dropped anywhere on the window; gives how many files hang over it now. */
export function useAudioFileDrop({
  enabled,
  onDropFiles,
}: {
  enabled: boolean;
  /** There are none when only other files or folders were dropped. */
  onDropFiles: (songs: File[]) => void;
}): number {
  const [count, setCount] = useState(0);
  const onDropFilesRef = useRef(onDropFiles);
  onDropFilesRef.current = onDropFiles;

  useEffect(() => {
    if (!enabled) return;
    const listening = new AbortController();
    // Every element on the way is entered and left.
    let depth = 0;
    const listen = (
      type: 'dragenter' | 'dragover' | 'dragleave' | 'drop',
      handle: (event: DragEvent) => void,
    ) =>
      window.addEventListener(
        type,
        (event) => {
          if (isFileDrag(event)) handle(event);
        },
        { signal: listening.signal },
      );
    listen('dragenter', (event) => {
      event.preventDefault();
      depth += 1;
      setCount(countDraggedAudioItems(event));
    });
    listen('dragover', (event) => {
      event.preventDefault();
      event.dataTransfer!.dropEffect = 'copy';
    });
    listen('dragleave', () => {
      depth = Math.max(0, depth - 1);
      if (depth === 0) setCount(0);
    });
    listen('drop', (event) => {
      event.preventDefault();
      depth = 0;
      setCount(0);
      onDropFilesRef.current([...event.dataTransfer!.files].filter(isAudioFile));
    });
    return () => {
      listening.abort();
      setCount(0);
    };
  }, [enabled]);
  return count;
}

/** What a drop would do, in words. */
export function describeDropOverlay({
  count,
  liveName,
  canUndo = true,
}: {
  readonly count: number;
  /** The running live input, which the drop would stop. */
  readonly liveName: string | null;
  /** Whether that input would be offered again. */
  readonly canUndo?: boolean;
}): { readonly title: string; readonly text: string } {
  const title = count > 1 ? `Drop to play ${count} files` : 'Drop to play';
  if (liveName) {
    const text = `Stops ${nameWithinSentence(liveName)} and plays the file.`;
    return { title, text: canUndo ? `${text} You can undo.` : text };
  }
  return { title, text: count > 1 ? 'The first plays now; the rest follow in your queue.' : '' };
}
