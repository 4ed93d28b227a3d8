import { useCallback, useState } from 'react'
import type { MailSource } from '../api/source.ts'
import { CalendarSection } from '../calendar/CalendarSection.tsx'
import { ComposeWorkspace } from '../compose/ComposeWorkspace.tsx'
import { ContactsSection } from '../contacts/ContactsSection.tsx'
import { FilesSection } from '../files/FilesSection.tsx'
import { useStore } from '../lib/use-store.ts'
import { MailImportDialog, MailSearchDialog } from '../mail/dialogs.ts'
import { MailProvider } from '../mail/MailProvider.tsx'
import { MailWorkspace } from '../mail/MailWorkspace.tsx'
import { MailSidebar } from '../mail/sidebar/MailSidebar.tsx'
import type { AccountSettings } from '../settings/SettingsDialog.tsx'
import { closeDialogs } from '../ui/close-dialogs.ts'
import { IconButton } from '../ui/IconButton.tsx'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { type OpenSettings, OpenSettingsContext, type SettingsTarget } from '../ui/open-settings.ts'
import { useBusy, useWorkspace, WorkspaceContext } from '../workspace/use-workspace.ts'
import { ContextMenuHost } from './context-menu/ContextMenuHost.tsx'
import { StatusToast } from './StatusToast.tsx'
import { useSharedWorkspace } from './use-shared-workspace.ts'
import { useWorkspaceStyle } from './use-workspace-style.ts'
import { type ShowWhenFree, WaitingNotice } from './WaitingNotice.tsx'
import { WorkbenchShell } from './WorkbenchShell.tsx'
import '../ui/floating-bar.css'
import './workspace-shell.css'

const ClassicFrame = lazyComponent(() => import('./ClassicFrame.tsx').then((part) => part.ClassicFrame), 'Loading...', {
  noPreload: true,
})
const SettingsDialog = lazyComponent(
  () => import('../settings/SettingsDialog.tsx').then((part) => part.SettingsDialog),
  'Opening settings...',
)

interface WorkspaceShellProps {
  source: MailSource
  onAccount?: () => void
  /** Given where there are several inboxes that are not shown together yet. */
  onAllInboxes?: () => void
  /** Given while somebody is signed in. */
  accountSettings?: AccountSettings
  /** Given while a clicked notification waits to be shown. */
  onFree?: ShowWhenFree
}

/** The workspaces of one mailbox, and what floats above them. */
export function WorkspaceShell({ source, onAccount, onAllInboxes, accountSettings, onFree }: WorkspaceShellProps) {
  const workspace = useSharedWorkspace(source)
  const [style, setStyle] = useWorkspaceStyle()
  const [settings, setSettings] = useState<SettingsTarget | null>(null)
  const [searching, setSearching] = useState(false)
  const [importing, setImporting] = useState<'shown' | 'hidden' | null>(null)
  const openSearch = () => setSearching(true)
  const openSettings = useCallback<OpenSettings>((section, options) => setSettings({ section, ...options }), [])
  const leaveDialogs = () => {
    closeDialogs()
    // On a phone they would only go one step back.
    setSettings(null)
  }
  const hideImport = (isHidden: boolean) => {
    setImporting(isHidden ? 'hidden' : 'shown')
    if (isHidden) setSettings(null)
  }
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
              <MailWorkspace />
              <CalendarSection />
              <ContactsSection />
              <FilesSection />
            </ClassicFrame>
          ) : (
            <WorkbenchShell onAccount={manageAccount} onSearch={openSearch} noticeWaits={onFree !== undefined}>
              <MailSidebar onAllInboxes={onAllInboxes} />
              <MailWorkspace />
              <CalendarSection />
              <ContactsSection />
              <FilesSection />
            </WorkbenchShell>
          )}
          <ComposeWorkspace />
          <StatusToast />
          <ContextMenuHost />
          {onFree && <WaitingNotice onFree={onFree} onShow={leaveDialogs} />}
          {searching && <MailSearchDialog onClose={() => setSearching(false)} />}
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
              onImport={() => setImporting('shown')}
              onClose={() => setSettings(null)}
            />
          )}
          {importing && (
            <MailImportDialog
              aside={{ isHidden: importing === 'hidden', setHidden: hideImport, showLabel: 'Show import' }}
              onClose={() => setImporting(null)}
            />
          )}
          <StandingNotice />
        </OpenSettingsContext>
      </MailProvider>
    </WorkspaceContext>
  )
}

/** What failed, else what needs to be seen to. It stays until the user has seen it. */
function StandingNotice() {
  const { account, notices } = useWorkspace()
  const { error: failure, fix, warnings, undo } = useStore(notices, (state) => state)
  const busy = useBusy()
  const [waiting] = warnings
  const refresh = { label: 'Refresh mail', run: account.reload.bind(account) }
  const shown = failure ? { text: failure, ...(fix ?? refresh) } : waiting
  if (!shown) return null
  const dismiss = () => (failure || !waiting ? notices.clearError() : notices.dismiss(waiting))
  const act = () => {
    dismiss()
    shown.run()
  }
  const takeBack = () => {
    dismiss()
    undo?.run()
  }
  const refuse = () => {
    dismiss()
    if (!failure) waiting?.ignore?.()
  }
  return (
    <div
      role={failure ? 'alert' : 'status'}
      className={failure ? 'floating-bar standing-notice failed' : 'floating-bar standing-notice'}
    >
      <span>{shown.text}</span>
      <button type="button" disabled={busy} onClick={act}>
        {shown.label}
      </button>
      {failure && undo && (
        <button type="button" disabled={busy} onClick={takeBack}>
          Undo
        </button>
      )}
      <IconButton name="x" label={failure ? 'Dismiss action error' : 'Dismiss notice'} onClick={refuse} />
    </div>
  )
}
