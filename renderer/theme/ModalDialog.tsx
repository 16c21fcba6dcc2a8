import { type ReactNode, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useDismiss } from '../page/useDismiss';
import './modalDialog.css';

interface ModalDialogProps {
  readonly className: string;
  /** The id of its title. */
  readonly labelledBy: string;
  readonly describedBy?: string;
  /** People want it gone: Escape, or a click beside it. */
  readonly onDismiss: () => void;
  readonly children: ReactNode;
}

/** Something that people finish before they go on. It is open for as long as it is mounted; the newest lies on top. */
export function ModalDialog({ className, labelledBy, describedBy, onDismiss, children }: ModalDialogProps) {
  const rootRef = useRef<HTMLDivElement>(null);
  useDismiss(rootRef, { isOpen: true, isModal: true, closesOutside: false, onDismiss });
  return createPortal(
    <div
      className="modal-backdrop"
      onPointerDown={({ target, currentTarget }) => {
        if (target === currentTarget) onDismiss();
      }}
      role="presentation"
    >
      <div
        aria-describedby={describedBy}
        aria-labelledby={labelledBy}
        aria-modal="true"
        className={`panel modal-dialog ${className}`}
        ref={rootRef}
        role="dialog"
        tabIndex={-1}
      >
        {children}
      </div>
    </div>,
    document.body,
  );
}
