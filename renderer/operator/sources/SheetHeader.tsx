import { SOURCE_PICKER_ICONS } from './icons';

const { ChevronLeftIcon } = SOURCE_PICKER_ICONS;

/** The head of a view that was opened from the list of sources. */
export function SheetHeader({
  title,
  onBack,
  backLabel = 'Back to sources',
}: {
  title: string;
  onBack: () => void;
  backLabel?: string;
}) {
  return (
    <header className="source-sheet-header">
      <button aria-label={backLabel} className="icon-button" onClick={onBack} type="button">
        <ChevronLeftIcon />
      </button>
      <h2>{title}</h2>
    </header>
  );
}
