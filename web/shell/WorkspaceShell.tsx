/*
 * Renders the page around one open mailbox and keeps the state of the dialogs above it. The source
 * becomes a shared workspace, which context hands to the sections, the dialogs and the notice bar,
 * so anything that calls useWorkspace has to stay inside that provider. The style decides which of
 * two frames holds the same sidebar and sections. Settings, search and import each have their own
 * state here, because they are opened from different places: a frame, a descendant through
 * context, or another dialog. The notice bar reads errors and warnings from the workspace's store
 * instead.
 */
import { useCallback, useState } from 'react'
import type { MailSource } from '../api/source.ts'
import { CalendarSection } from '../calendar/CalendarSection.tsx'
import { ComposerHost } from '../compose/ComposerHost.tsx'
import { ContactsSection } from '../contacts/ContactsSection.tsx'
import { FilesSection } from '../files/FilesSection.tsx'
import { useStore } from '../lib/use-store.ts'
import { MailImportDialog, MailSearchDialog } from '../mail/dialogs.ts'
import { MailProvider } from '../mail/MailProvider.tsx'
import { MailSection } from '../mail/MailSection.tsx'
import { MailSidebar } from '../mail/sidebar/MailSidebar.tsx'
import type { AccountSettings } from '../settings/SettingsDialog.tsx'
import { closeDialogs } from '../ui/close-dialogs.ts'
import { IconButton } from '../ui/IconButton.tsx'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { type OpenSettings, OpenSettingsContext, type SettingsTarget } from '../ui/open-settings.ts'
import { useBusy, useWorkspace, WorkspaceContext } from '../workspace/use-workspace.ts'
import { ContextMenuHost } from './context-menu/ContextMenuHost.tsx'
import { PendingNotification, type ShowNotification } from './PendingNotification.tsx'
import { StatusToast } from './StatusToast.tsx'
import { useSharedWorkspace } from './use-shared-workspace.ts'
import { useWorkspaceStyle } from './use-workspace-style.ts'
import { WorkbenchShell } from './WorkbenchShell.tsx'
import '../ui/floating-bar.css'
import './workspace-shell.css'

const ClassicFrame = lazyComponent(
  () => import('./ClassicFrame.tsx').then((module) => module.ClassicFrame),
  'Loading...',
  {
    noPreload: true,
  },
)
const SettingsDialog = lazyComponent(
  () => import('../settings/SettingsDialog.tsx').then((module) => module.SettingsDialog),
  'Opening settings...',
)

interface WorkspaceShellProps {
  source: MailSource
  onAccount?: () => void
  /** Defined if there are several inboxes that aren't shown together yet. */
  onAllInboxes?: () => void
  /** Defined while a user is signed in. */
  accountSettings?: AccountSettings
  /** Defined while a clicked notification is waiting to be shown. */
  showNotification?: ShowNotification
}

/** The page while a mailbox is open: its sections, and the dialogs, menus and notices above them. */
export function WorkspaceShell({
  source,
  onAccount,
  onAllInboxes,
  accountSettings,
  showNotification,
}: WorkspaceShellProps) {
  const workspace = useSharedWorkspace(source)
  const [style, setStyle] = useWorkspaceStyle()
  // Null means closed. The section and domain also form the dialog's key, so asking for another
  // section while the dialog is open mounts it afresh with that section as its initial one.
  const [settings, setSettings] = useState<SettingsTarget | null>(null)
  const [isSearching, setSearching] = useState(false)
  // Null unmounts the import dialog, while 'hidden' keeps it mounted, so that its state survives
  // until the user shows it again.
  const [importState, setImportState] = useState<'shown' | 'hidden' | null>(null)
  const openSearch = () => setSearching(true)
  // This function is a context value. Without useCallback it would be new on each render and would
  // make every consumer of the context render again.
  const openSettings = useCallback<OpenSettings>((section, options) => setSettings({ section, ...options }), [])
  const closeAllDialogs = () => {
    closeDialogs()
    // On phones, closing the settings dialog would only return to its section list.
    setSettings(null)
  }
  // The import can be started from the settings dialog, which stays open beneath it. Hiding the
  // import therefore closes the settings too, or they would still cover the mailbox. Showing the
  // import again does not reopen them.
  const hideImport = (isHidden: boolean) => {
    setImportState(isHidden ? 'hidden' : 'shown')
    if (isHidden) setSettings(null)
  }
  // With account settings, the account button opens that section of the settings. Otherwise it
  // falls back to the caller's handler, which may be undefined.
  const manageAccount = accountSettings ? () => openSettings('account') : onAccount
  return (
    <WorkspaceContext value={workspace}>
      <MailProvider>
        <OpenSettingsContext value={openSettings}>
          {style === 'classic' ? (
            <ClassicFrame
              sidebar={<MailSidebar onAllInboxes={onAllInboxes} />}
              onAccount={manageAccount}
              onSearch={openSearch}
            >
              <MailSection />
              <CalendarSection />
              <ContactsSection />
              <FilesSection />
            </ClassicFrame>
          ) : (
            <WorkbenchShell
              onAccount={manageAccount}
              onSearch={openSearch}
              hasPendingNotification={showNotification !== undefined}
            >
              <MailSidebar onAllInboxes={onAllInboxes} />
              <MailSection />
              <CalendarSection />
              <ContactsSection />
              <FilesSection />
            </WorkbenchShell>
          )}
          <ComposerHost />
          <StatusToast />
          <ContextMenuHost />
          {showNotification && (
            <PendingNotification showNotification={showNotification} onBeforeShow={closeAllDialogs} />
          )}
          {isSearching && <MailSearchDialog onClose={() => setSearching(false)} />}
          {settings && (
            <SettingsDialog
              key={`${settings.section}:${settings.domain}`}
              initialSection={settings.section}
              initialDomain={settings.domain}
              scopeOverride={settings.scope}
              style={style}
              onStyle={setStyle}
              account={accountSettings}
              onSignIn={onAccount}
              onImport={() => setImportState('shown')}
              onClose={() => setSettings(null)}
            />
          )}
          {importState && (
            <MailImportDialog
              aside={{ isHidden: importState === 'hidden', setHidden: hideImport, showLabel: 'Show import' }}
              onClose={() => setImportState(null)}
            />
          )}
          <PersistentNotice />
        </OpenSettingsContext>
      </MailProvider>
    </WorkspaceContext>
  )
}

/** Shows the last error or, if there is none, a warning that needs attention. */
function PersistentNotice() {
  const { account, notices } = useWorkspace()
  const { error, fix, warnings, undo } = useStore(notices, (state) => state)
  const isBusy = useBusy()
  // One warning is shown at a time. The next one moves up once this one has left the list, and an
  // empty list gives undefined.
  const [warning] = warnings
  const refreshAction = { label: 'Refresh mail', run: account.reload.bind(account) }
  // An error hides any warning. Its own fix supplies the label and action, and without a fix the
  // button offers to refresh the mail.
  const notice = error ? { text: error, ...(fix ?? refreshAction) } : warning
  if (!notice) return null
  // Clearing an error leaves the warnings alone, so a warning that was hidden behind it appears
  // next.
  const dismiss = () => (error || !warning ? notices.clearError() : notices.dismiss(warning))
  // Dismissing comes first. In the other order, an error that the action reports at once would be
  // cleared together with the old one.
  const runAction = () => {
    dismiss()
    notice.run?.()
  }
  const runUndo = () => {
    dismiss()
    undo?.run()
  }
  // Only the close button also ignores a warning; running its action does not. While an error is
  // shown, the warning behind it is not ignored, since the user has not seen it.
  const dismissAndIgnore = () => {
    dismiss()
    if (!error) warning?.ignore?.()
  }
  return (
    <div
      role={error ? 'alert' : 'status'}
      className={error ? 'floating-bar persistent-notice failed' : 'floating-bar persistent-notice'}
    >
      <span>{notice.text}</span>
      {notice.label && (
        <button type="button" disabled={isBusy} onClick={runAction}>
          {notice.label}
        </button>
      )}
      {error && undo && (
        <button type="button" disabled={isBusy} onClick={runUndo}>
          Undo
        </button>
      )}
      <IconButton name="x" label={error ? 'Dismiss action error' : 'Dismiss notice'} onClick={dismissAndIgnore} />
    </div>
  )
}
