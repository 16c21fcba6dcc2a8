/*
 * Draws one folder of controls with a header that opens and closes it. The control pinned to the
 * header is split off from the others, and both parts go through ControlRowList with the same
 * shared row props.
 */
import { useState } from 'react';
import { ControlRowList, type ControlRowsContext } from './ControlRow';
import { ChevronIcon } from './icons';
import type { ControlFolderGroup } from './panelModel';

/** A folder of controls. Its most used one may stand in the header, at hand while the folder is closed. */
export function ControlGroup({
  group,
  isFilterActive,
  ...rows
}: ControlRowsContext & { group: ControlFolderGroup; isFilterActive: boolean }) {
  // group.expanded counts only at mount; after that the user's clicks decide.
  const [isOpen, setIsOpen] = useState(group.expanded);
  // A filter opens the folder without touching isOpen, so clearing it brings back the state the
  // user left.
  const isShownOpen = isOpen || isFilterActive;
  const pinned = group.controls.find(({ pinnedPlacement }) => pinnedPlacement === 'section-header');
  // With nothing pinned this compares against undefined and keeps every control.
  const listed = group.controls.filter((control) => control !== pinned);
  return (
    <section className="control-folder">
      <div className="control-folder-header">
        <button
          aria-expanded={isShownOpen}
          className="control-folder-toggle"
          onClick={() => setIsOpen(!isOpen)}
          type="button"
        >
          <ChevronIcon />
          <span>{group.title}</span>
          <span className="control-folder-count">{group.controls.length}</span>
        </button>
        {pinned && <ControlRowList controls={[pinned]} {...rows} />}
      </div>
      {isShownOpen && listed.length > 0 && (
        <div className="control-folder-content">
          <ControlRowList controls={listed} {...rows} />
        </div>
      )}
    </section>
  );
}
