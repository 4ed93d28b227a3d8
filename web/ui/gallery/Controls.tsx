/*
 * Lays shared controls out on one full-height page in fixed sample states, from plain buttons and
 * a half-finished upload to the whole icon table. Two pieces of local state, one for the menu and
 * one for the dialog, decide whether those overlays are mounted; the rest is constant markup.
 * Buttons raise the overlays, and each overlay's onClose callback clears its state and so takes it
 * down.
 */
import { useState } from 'react'
import { Alert } from '../Alert.tsx'
import { EmptyState } from '../EmptyState.tsx'
import { ICONS_BY_NAME, Icon } from '../Icon.tsx'
import { PopoverMenu } from '../PopoverMenu.tsx'
import { ProgressLine } from '../ProgressLine.tsx'
import { StatusLine } from '../StatusLine.tsx'
import { GalleryDialog } from './GalleryDialog.tsx'
import { parameters } from './url-parameters.ts'

/**
 * The toast is plain markup with no state or timer behind it, so it stays up. Icons come from the
 * keys of ICONS_BY_NAME, so a new entry there appears here without an edit.
 */
export function Controls() {
  // Holds the button element, not a flag, because PopoverMenu needs it as its anchor; null means
  // closed. The first click stores currentTarget, the next finds it set and stores null.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  // Only the first render reads the parameter; after that the buttons own the value.
  const [dialog, setDialog] = useState(parameters.has('dialog'))
  return (
    <main
      className="scroller"
      style={{ display: 'grid', gap: 24, height: '100dvh', padding: 32, alignContent: 'start' }}
    >
      <p style={{ display: 'flex', flexWrap: 'wrap', gap: 8 }}>
        <button type="button">Cancel</button>
        <button type="button" className="primary" onClick={() => setDialog(true)}>
          Rename folder
        </button>
        <button type="button" className="danger">
          Delete folder
        </button>
        <button type="button" className="quiet">
          Use an existing label
        </button>
        <button type="button" className="primary" aria-busy>
          Saving…
        </button>
        <button type="button" disabled>
          Not now
        </button>
        <button type="button" onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}>
          Menu
        </button>
      </p>
      <Alert onRetry={() => {}}>More mail could not load.</Alert>
      <StatusLine busy>Loading mail…</StatusLine>
      <ProgressLine status="Uploading film.mp4…" progress={{ done: 3, total: 8 }} label="Upload" detail="File 1 of 2">
        <button type="button" className="quiet">
          Cancel upload
        </button>
      </ProgressLine>
      <EmptyState icon="mail-open" title="Nothing is open">
        <p>Choose a message to read it here.</p>
      </EmptyState>
      <div className="toast visible" role="status" style={{ left: '50%', bottom: 24 }}>
        <span>Moved to Archive.</span>
        <button type="button">Undo</button>
      </div>
      <p style={{ display: 'flex', flexWrap: 'wrap', gap: 12 }}>
        {Object.keys(ICONS_BY_NAME).map((name) => (
          <Icon key={name} name={name} />
        ))}
      </p>
      {anchor && (
        <PopoverMenu anchor={anchor} onClose={() => setAnchor(null)}>
          <button type="button">
            <Icon name="reply" />
            Reply
          </button>
          <button type="button">
            <Icon name="forward" />
            Forward
          </button>
          <button type="button" data-tone="danger">
            <Icon name="trash-2" />
            Move to Trash
          </button>
        </PopoverMenu>
      )}
      {dialog && <GalleryDialog onClose={() => setDialog(false)} />}
    </main>
  )
}
