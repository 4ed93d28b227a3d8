/*
 * Shows the mailbox list under headings that can be collapsed, and remembers what is collapsed for
 * each account. A live account gets a tree of its real folders. Otherwise a fixed list of sample
 * folders is shown, followed by a labels section that reuses the same tree. Both headings and the
 * tree change one state object, which is saved after each change.
 */
import { useEffect, useState } from 'react'
import type { MailFolder } from '../../api/source.ts'
import type { IconName } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { NavigationEntry } from '../../ui/NavigationEntry.tsx'
import { NavigationHeading } from '../../ui/NavigationHeading.tsx'
import { useShellSlots } from '../../ui/ShellSlot.tsx'
import { isEmptyDraft, useSampleTexts } from '../../workspace/sample-texts.ts'
import type { FolderIntent } from '../folders/folder-form.ts'
import { useMail } from '../use-mail.ts'
import { FolderRow } from './FolderRow.tsx'
import { MailboxTree } from './MailboxTree.tsx'
import { type MailboxNavigationState, readMailboxNavigation, saveMailboxNavigation } from './navigation-state.ts'

/**
 * The name also serves as the folder id, so it must match the ids that the mail store uses for the
 * samples.
 */
const SAMPLE_NAVIGATION_FOLDERS: [name: string, icon: IconName][] = [
  ['Inbox', 'inbox'],
  ['Starred', 'star'],
  ['Snoozed', 'clock-3'],
  ['Sent', 'send'],
  ['Drafts', 'file-pen-line'],
  ['Archive', 'archive'],
  ['Trash', 'trash-2'],
]

interface MailboxNavigationProps {
  /** The account whose collapsed folders are stored. */
  scope: string
  onAllInboxes?(): void
  /** Opens the folder dialog. Without an id, it creates a folder. */
  onManageFolder(folderId?: string, intent?: FolderIntent): void
}

export function MailboxNavigation({ scope, onAllInboxes, onManageFolder }: MailboxNavigationProps) {
  const live = useMail((mail) => mail.live)
  const mailboxes = useMail((mail) => mail.mailboxes)
  // Read only on mount. The parent has to give this component a new key when the scope changes, or
  // the state of one account would be saved under another.
  const [state, setState] = useState(() => readMailboxNavigation(scope))
  // Runs after mounting as well, which moves the account to the most recent place in the stored
  // list.
  useEffect(() => saveMailboxNavigation(scope, state), [scope, state])

  // Merges into the latest state, so that collapsing a folder doesn't reset the hidden sections.
  const change = (changes: Partial<MailboxNavigationState>) => setState((last) => ({ ...last, ...changes }))
  // Used for folders and for labels. Both share one list of collapsed ids, and an icon passed here
  // replaces the role icons.
  const tree = (folders: MailFolder[], icon?: IconName) => (
    <MailboxTree
      folders={folders}
      icon={icon}
      collapsed={state.collapsed}
      onCollapse={(collapsed) => change({ collapsed })}
      onManage={onManageFolder}
    />
  )
  return (
    <>
      <NavigationHeading
        name="mailboxes"
        open={!state.foldersHidden}
        onToggle={() => change({ foldersHidden: !state.foldersHidden })}
      />
      {!state.foldersHidden && (
        <>
          {onAllInboxes && <AllInboxes onOpen={onAllInboxes} />}
          {live ? tree(mailboxes) : <SampleFolders mailboxes={mailboxes} />}
        </>
      )}
      {!live && (
        <>
          <NavigationHeading
            name="labels"
            open={!state.labelsHidden}
            onToggle={() => change({ labelsHidden: !state.labelsHidden })}
          >
            <IconButton name="plus" label="Add label" onClick={() => onManageFolder()} />
          </NavigationHeading>
          {!state.labelsHidden &&
            tree(
              mailboxes.filter(({ role, virtual }) => !role && !virtual),
              'hash',
            )}
        </>
      )}
    </>
  )
}

function AllInboxes({ onOpen }: { onOpen(): void }) {
  const busy = useMail((mail) => mail.actionBusy)
  const slots = useShellSlots()
  return (
    <NavigationEntry
      icon="inbox"
      name="All inboxes"
      disabled={busy}
      onOpen={() => {
        onOpen()
        // Closes the navigation after the switch, as a click on a folder does.
        slots?.closeNavigation()
      }}
    />
  )
}

function SampleFolders({ mailboxes }: { mailboxes: MailFolder[] }) {
  const { compose, replies } = useSampleTexts()
  // Counts each non-empty reply, plus one for a new message that has been started. Two replies and
  // a started message give 3.
  const drafts = Object.values(replies).filter(Boolean).length + (isEmptyDraft(compose) ? 0 : 1)
  // Inbox falls back to 0, which FolderRow displays, while 0 drafts become undefined and show no
  // number. The other folders have no entry and so no number either.
  const counts: Record<string, number | undefined> = {
    Inbox: mailboxes.find(({ id }) => id === 'Inbox')?.unreadEmails ?? 0,
    Drafts: drafts || undefined,
  }
  return SAMPLE_NAVIGATION_FOLDERS.map(([name, icon]) => (
    <FolderRow key={name} id={name} name={name} icon={icon} count={counts[name]} />
  ))
}
