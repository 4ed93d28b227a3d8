/*
 * Shows the folder section of the settings, if mailboxes can be managed, followed by the tag
 * section. Folder rows are read from the mail state, and changes are left to the dialog that the
 * caller opens through a callback.
 */
import { Icon } from '../../ui/Icon.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow } from '../../ui/SettingsRow.tsx'
import { useMail } from '../use-mail.ts'
import { TagSettingsSection } from './TagSettingsSection.tsx'
import './folder-settings.css'

interface FolderSettingsProps {
  /** Opens the folder dialog. Without an id, it creates a folder. */
  onFolder(folderId?: string): void
}

/**
 * Limits the rows, not the folders. With 60 folders, 50 get a row, and the button below the list
 * opens the dialog without choosing one.
 */
const MAX_FOLDERS = 50

export function FolderSettings({ onFolder }: FolderSettingsProps) {
  // Affects the folder section only. Tags are shown either way.
  const manageable = useMail((mail) => mail.mailboxManagementEnabled)
  return (
    <>
      {manageable && <Folders onFolder={onFolder} />}
      <TagSettingsSection />
    </>
  )
}

function Folders({ onFolder }: FolderSettingsProps) {
  const mailboxes = useMail((mail) => mail.mailboxes)
  const busy = useMail((mail) => mail.actionBusy)
  // Leaves out mailboxes with a role and virtual ones. Parents are still looked up in the full
  // list, so a folder inside a mailbox with a role shows that mailbox's name. A missing parent or
  // account name is dropped together with its separator.
  const folders = mailboxes.filter(({ role, virtual }) => !role && !virtual)
  // Shown next to the name, because folders in different places may have the same one.
  const placeOf = (parentId: string | null, account?: string) =>
    [mailboxes.find(({ id }) => id === parentId)?.name, account].filter(Boolean).join(' · ')
  return (
    <SettingsBlock title="Folders" scope="server">
      {folders.slice(0, MAX_FOLDERS).map(({ id, name, parentId, originName }) => (
        <div key={id} className="settings-row settings-folder-row">
          <span className="settings-folder">
            <Icon name="folder" />
            <span>
              {name} <small>{placeOf(parentId, originName)}</small>
            </span>
          </span>
          <button
            type="button"
            className="settings-link"
            aria-label={`Manage folder ${name}`}
            disabled={busy}
            onClick={() => onFolder(id)}
          >
            Manage
          </button>
        </div>
      ))}
      <SettingsRow label="Manage folders" note="Create, rename, move, share or delete folders">
        <button type="button" disabled={busy} onClick={() => onFolder()}>
          Manage folders
        </button>
      </SettingsRow>
    </SettingsBlock>
  )
}
