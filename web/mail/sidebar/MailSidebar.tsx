import { useState } from 'react'
import { WORKSPACES } from '../../shell/workspaces.ts'
import { Avatar } from '../../ui/Avatar.tsx'
import { BrandLockup } from '../../ui/BrandLockup.tsx'
import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { useOpenSettings } from '../../ui/open-settings.ts'
import { ShellSlot, useShellSlots } from '../../ui/ShellSlot.tsx'
import { ComposeButton } from '../ComposeButton.tsx'
import { FolderDialog } from '../dialogs.ts'
import type { FolderIntent } from '../folders/folder-form.ts'
import { StorageMeter } from '../StorageMeter.tsx'
import { TagNavigation } from '../tags/TagNavigation.tsx'
import { useMail } from '../useMail.ts'
import { MailboxNavigation } from './MailboxNavigation.tsx'
import { SavedSearches } from './SavedSearches.tsx'
import { ScheduledEntry } from './ScheduledEntry.tsx'

interface MailSidebarProps {
  /** Absent in the sample mailbox. */
  onAccount?(): void
  /** Given where there are several inboxes that are not shown together yet. */
  onAllInboxes?(): void
}

/** Folders and searches. The workbench has a place for them; the classic frame gets a whole column. */
export function MailSidebar({ onAccount, onAllInboxes }: MailSidebarProps) {
  const inMail = useMail((mail) => mail.section === 'mail')
  const scope = useMail((mail) => mail.workspaceScope ?? 'sample')
  const tagged = useMail((mail) => mail.showAllTags)
  const [managed, setManaged] = useState<{ folderId?: string; intent?: FolderIntent }>()
  const framed = useShellSlots() !== null
  const navigation = (
    <div className={framed ? 'workspace-mail-navigation' : 'navscroll scroller'}>
      <MailboxNavigation
        key={scope}
        scope={scope}
        onAllInboxes={onAllInboxes}
        onManageFolder={(folderId, intent) => setManaged({ folderId, intent })}
      />
      {tagged && <TagNavigation />}
      <ScheduledEntry />
      <SavedSearches />
      <StorageMeter />
      {managed && <FolderDialog {...managed} onClose={() => setManaged(undefined)} />}
    </div>
  )
  if (framed) {
    return (
      <ShellSlot area="navigation" active={inMail}>
        {navigation}
      </ShellSlot>
    )
  }
  return (
    <aside className={CLASS.sidebar} aria-label="Mailbox navigation">
      <SidebarHead onAccount={onAccount} />
      {navigation}
      <SectionBar />
    </aside>
  )
}

function SidebarHead({ onAccount }: Pick<MailSidebarProps, 'onAccount'>) {
  const { accountName, username, actionBusy, collapseSidebar, notify } = useMail()
  return (
    <>
      <header>
        <BrandLockup />
        <IconButton name="panel-left-close" label="Collapse folders" onClick={collapseSidebar} />
      </header>
      <button
        type="button"
        className="account-control"
        disabled={actionBusy}
        onClick={onAccount ?? (() => notify('Personal sample mailbox.'))}
      >
        <span className="account-action-label">Manage account:</span>
        <Avatar name={accountName} className="self">
          {accountName.charAt(0).toUpperCase()}
        </Avatar>
        <strong title={accountName}>{accountName}</strong>
        <small title={username}>{username}</small>
        <Icon name="chevrons-up-down" />
      </button>
      <ComposeButton placement="sidebar" />
    </>
  )
}

function SectionBar() {
  const section = useMail((mail) => mail.section)
  const changeSection = useMail((mail) => mail.changeSection)
  const openSettings = useOpenSettings()
  return (
    <nav className={CLASS.appNavigation} aria-label="Applications">
      {WORKSPACES.map(({ id, name, icon }) => (
        <button
          key={id}
          type="button"
          aria-label={name}
          title={name}
          aria-current={id === section ? 'page' : undefined}
          onClick={() => changeSection(id)}
        >
          <Icon name={icon} />
        </button>
      ))}
      {openSettings && (
        <button type="button" aria-label="Settings" title="Settings" onClick={() => openSettings()}>
          <Icon name="settings-2" />
        </button>
      )}
    </nav>
  )
}
