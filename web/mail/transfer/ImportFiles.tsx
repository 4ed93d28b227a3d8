/*
 * Renders the inputs of an import: where messages go, which files to read, and how to split MBOX
 * files. The components hold no state; they show values from the store's state and send changes
 * back through `choose`, `set` or `add`. Picked files go to the store without a format. The MBOX
 * choice is merely recorded here, and reading starts from a separate button that passes the
 * recorded format on.
 */
import { CheckField, Field } from '../../ui/Field.tsx'
import { FileButton } from '../../ui/FileButton.tsx'
import { folderOptions } from '../folder-options.tsx'
import { formatImportSize } from './import-row.ts'
import type { ImportState, ImportStore } from './import-store.ts'
import { MBOX_FORMATS, type MboxFormat } from './mbox-messages.ts'
import { ARCHIVE_MESSAGE_LIMIT } from './message-files.ts'

interface ImportFilesProps {
  store: ImportStore
  state: ImportState
}

/**
 * Edits the choices for loose message files. The caller decides when they are locked through
 * `disabled`.
 */
export function ImportChoices({ store, state, disabled }: ImportFilesProps & { disabled: boolean }) {
  const { choices, backups, restoring } = state
  const folders = state.options?.folders ?? []
  // Undefined when the chosen id is not among the loaded folders. The "read" checkbox is then
  // disabled, just as for a folder without `maySetSeen`.
  const folder = folders.find(({ id }) => id === choices.mailboxId)
  return (
    <>
      <Field label="Destination">
        <select
          aria-label="Import destination"
          value={choices.mailboxId}
          disabled={disabled}
          onChange={(event) => store.choose({ mailboxId: event.target.value })}
        >
          {folderOptions(folders, ({ role }) => role !== 'drafts')}
        </select>
      </Field>
      {backups.length > 0 && restoring && (
        <p className="note">
          The destination and read/date choices below apply to loose message files. Backup messages use their restored
          folders, flags and received dates.
        </p>
      )}
      <CheckField
        label="Mark imported messages as read"
        checked={choices.seen}
        disabled={disabled || !folder?.maySetSeen}
        onChange={(event) => store.choose({ seen: event.target.checked })}
      />
      <CheckField
        label="Use the message date when available"
        checked={choices.useMessageDate}
        disabled={disabled}
        onChange={(event) => store.choose({ useMessageDate: event.target.checked })}
      />
    </>
  )
}

export function FilePicker({ store, state, disabled }: ImportFilesProps & { disabled: boolean }) {
  const { options, waiting, backups, rows } = state
  // Missing options count as no folders, so the note below also appears before they have loaded.
  const { folders = [], uploadBytes = 0 } = options ?? {}
  if (folders.length === 0) return <p className="note">No folders currently permit imports.</p>
  // No files can be added while others wait, or once a backup has a reviewed row. Loose files
  // alone can still be extended after a review.
  const isClosed = waiting.length > 0 || (backups.length > 0 && rows.some(({ receipt }) => receipt))
  // The archive hint appears when the upload limit is above the archive limit. Its size is fixed
  // text and does not follow the constant.
  const inArchives = uploadBytes > ARCHIVE_MESSAGE_LIMIT ? ' (128.0 MB in archives)' : ''
  return (
    <div className="transfer-picker">
      <span>
        <strong>Choose message files</strong>
        <small>
          .eml messages, ZIP backups, or MBOX mailboxes. Up to {formatImportSize(uploadBytes)} per message{inArchives}.
          The first 100 are shown for review.
        </small>
      </span>
      <FileButton
        label="Choose message files"
        multiple
        disabled={disabled || isClosed}
        onFiles={(files) => void store.add(files)}
      >
        Add files
      </FileButton>
    </div>
  )
}

interface MboxSettingsProps {
  store: ImportStore
  files: File[]
  format: MboxFormat
  disabled: boolean
}

/**
 * A single file is shown by name, several by their count, such as "3 selected files". The option
 * values are the keys of `MBOX_FORMATS`, which the cast to `MboxFormat` relies on.
 */
export function MboxSettings({ store, files, format, disabled }: MboxSettingsProps) {
  return (
    <section className="transfer-part" aria-label="MBOX settings">
      <h3>Read your mailbox backup</h3>
      <p>
        <strong>{files.length === 1 ? files[0]?.name : `${files.length} selected files`}</strong>
      </p>
      <p>
        MBOX files come in several formats. If you don't know yours, keep the selected one. You can review the messages
        before anything is imported.
      </p>
      <Field label="MBOX format">
        <select
          value={format}
          disabled={disabled}
          onChange={(event) => store.set({ format: event.target.value as MboxFormat })}
        >
          {Object.entries(MBOX_FORMATS).map(([value, label]) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </select>
      </Field>
    </section>
  )
}
