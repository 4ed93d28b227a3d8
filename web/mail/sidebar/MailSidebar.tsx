/*
 * Puts together the mail part of the sidebar: folders, tags, scheduled mail, saved searches,
 * notifications and storage. The content goes into the navigation slot of the shell, which is
 * active only while mail is shown. The folder dialog is rendered next to the slot, not inside it,
 * and opens when MailboxNavigation asks for a folder to be managed.
 */
import { useState } from 'react'
import { NavigationEntry } from '../../ui/NavigationEntry.tsx'
import { useNotificationsEntry } from '../../ui/notifications-entry.ts'
import { ShellSlot, useShellSlots } from '../../ui/ShellSlot.tsx'
import { workspaceScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { FolderDialog } from '../dialogs.ts'
import type { FolderIntent } from '../folders/folder-form.ts'
import { StorageMeter } from '../StorageMeter.tsx'
import { TagNavigation } from '../tags/TagNavigation.tsx'
import { useMail } from '../use-mail.ts'
import { MailboxNavigation } from './MailboxNavigation.tsx'
import { SavedSearches } from './SavedSearches.tsx'
import { ScheduledEntry } from './ScheduledEntry.tsx'
import '../../ui/navigation.css'

interface MailSidebarProps {
  /** Opens the combined inbox. Undefined if it is already open or there is only one inbox. */
  onAllInboxes?(): void
}

/** The folders, tags and saved searches in the sidebar. */
export function MailSidebar({ onAllInboxes }: MailSidebarProps) {
  const inMail = useMail((mail) => mail.isShown)
  // Also the key of MailboxNavigation. A new scope mounts it again, which makes it read the
  // collapsed folders of that account.
  const scope = workspaceScope(useSource())
  const tagged = useMail((mail) => mail.showAllTags)
  // Undefined means that the dialog is closed. An object without initialFolder still opens it,
  // which is how a new folder is created.
  const [managed, setManaged] = useState<{ initialFolder?: string; intent?: FolderIntent }>()
  const notifications = useNotificationsEntry()
  // The slots are null outside the workbench. Inside it, the layout class differs and the
  // notifications entry is left out here.
  const inWorkbench = useShellSlots() !== null
  return (
    <>
      <ShellSlot area="navigation" active={inMail}>
        <div className={inWorkbench ? 'workspace-mail-navigation' : 'navscroll scroller'}>
          <MailboxNavigation
            key={scope}
            scope={scope}
            onAllInboxes={onAllInboxes}
            onManageFolder={(initialFolder, intent) => setManaged({ initialFolder, intent })}
          />
          {tagged && <TagNavigation />}
          <ScheduledEntry />
          <SavedSearches />
          {notifications && !inWorkbench && (
            <NavigationEntry
              icon="bell"
              name="Notifications"
              attention={notifications.sharingPending ? 'Sharing updates are waiting for review.' : undefined}
              onOpen={notifications.open}
            />
          )}
          <StorageMeter />
        </div>
      </ShellSlot>
      {managed && <FolderDialog {...managed} onClose={() => setManaged(undefined)} />}
    </>
  )
}
