/*
 * Shows a dialog that lists the checked messages by mailbox and lets the user download a ZIP for
 * each. A single useDownload serves all entries: a click passes the group's "prepare" function and
 * key to it, and the returned state is then split up by key. Closing the dialog or a failed
 * download doesn't touch the selection.
 */
import { downloadLocation } from '../../lib/start-download.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useDownload } from '../../ui/use-download.ts'
import type { ExportGroup } from '../store/mail-controller.ts'
import './mail-export-dialog.css'

/**
 * Applies to each mailbox, not to the whole selection: two mailboxes with 300 messages each can
 * both be exported. The text in ExportEntry spells out the number, so both must change together.
 */
const MAX_MESSAGES = 500

interface MailExportDialogProps {
  groups: ExportGroup[]
  onClose(): void
}

/** Downloads the checked messages, with one archive per account. */
export function MailExportDialog({ groups, onClose }: MailExportDialogProps) {
  // "busy" disables the buttons of all entries, and "target" tells which one is being prepared.
  // "started" collects keys, so an entry keeps its note while another one downloads. This relies
  // on unique group keys.
  const { busy, target, error, started, start, cancel } = useDownload('The export could not be prepared.')
  return (
    <Dialog
      title="Export selected mail"
      closeLabel="Close export"
      className="mail-export-dialog"
      onClose={onClose}
      footer={
        <button type="button" onClick={onClose}>
          Done
        </button>
      }
    >
      <p>
        Download original emails with their attachments as .eml files in a ZIP. Your messages, read status and folders
        stay unchanged.
      </p>
      {groups.length > 1 && <p>Each mailbox gets a separate ZIP. Download the ones you want to keep.</p>}
      {groups.map((group) => (
        <ExportEntry
          key={group.key}
          group={group}
          busy={busy}
          preparing={busy && target === group.key}
          downloaded={started.includes(group.key)}
          onDownload={() => start(group.prepare, group.key)}
        />
      ))}
      {busy && (
        <p role="status">
          Preparing the selected messages…{' '}
          <button type="button" onClick={cancel}>
            Cancel preparation
          </button>
        </p>
      )}
      <StatusLine error={error && `${error} Your selection is unchanged. Try downloading again.`} />
    </Dialog>
  )
}

interface ExportEntryProps {
  group: ExportGroup
  busy: boolean
  preparing: boolean
  downloaded: boolean
  onDownload(): void
}

function ExportEntry({ group, busy, preparing, downloaded, onDownload }: ExportEntryProps) {
  const { name, count, available } = group
  // An unavailable mailbox comes first, since selecting fewer messages wouldn't help there. With
  // 500 messages the text is empty and the button appears; with 501 the explanation takes its
  // place.
  const blocked = !available
    ? 'Export is unavailable for this mailbox.'
    : count > MAX_MESSAGES
      ? 'Select up to 500 messages from this mailbox per export.'
      : ''
  return (
    <section className="export-group">
      <strong>{name}</strong>
      <small>
        {count} {count === 1 ? 'message' : 'messages'} selected
      </small>
      {blocked ? (
        <p className="note">{blocked}</p>
      ) : (
        <button type="button" aria-label={`Download ZIP for ${name}`} disabled={busy} onClick={onDownload}>
          {preparing ? 'Preparing ZIP…' : downloaded ? 'Download ZIP again' : 'Download ZIP'}
        </button>
      )}
      {downloaded && <p className="note">Download started. Check progress or cancel {downloadLocation()}.</p>}
    </section>
  )
}
