import { useCallback, useState } from 'react'
import type { MailSource } from '../api/source.ts'
import { useStore } from '../lib/use-store.ts'
import { MailSearchDialog } from '../mail/dialogs.ts'
import { MailWorkspace } from '../mail/MailWorkspace.tsx'
import { MailSidebar } from '../mail/sidebar/MailSidebar.tsx'
import { MailControllerContext, mayCompose, useMail } from '../mail/use-mail.ts'
import { useMailStore } from '../mail/use-mail-store.ts'
import type { AccountSettings } from '../settings/SettingsDialog.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { lazyPart } from '../ui/LazyPart.tsx'
import { type OpenSettings, OpenSettingsContext, type SettingsTarget } from '../ui/open-settings.ts'
import { useWorkspace, WorkspaceContext } from '../workspace/use-workspace.ts'
import { ClassicFrame } from './ClassicFrame.tsx'
import { ContextMenuHost } from './context-menu/ContextMenuHost.tsx'
import { StatusToast } from './StatusToast.tsx'
import { useSharedWorkspace } from './use-shared-workspace.ts'
import { useWorkspaceStyle } from './use-workspace-style.ts'
import { WorkbenchShell } from './WorkbenchShell.tsx'

const SettingsDialog = lazyPart(
  () => import('../settings/SettingsDialog.tsx').then((part) => part.SettingsDialog),
  'Opening settings...',
)

const LiveComposer = lazyPart(
  () => import('../compose/LiveComposer.tsx').then((part) => part.LiveComposer),
  'Opening the composer...',
)
const SampleComposeDialog = lazyPart(
  () => import('../mail/sample/SampleComposeDialog.tsx').then((part) => part.SampleComposeDialog),
  'Opening the composer...',
)

interface WorkspaceShellProps {
  source: MailSource
  onAccount?: () => void
  /** Given where there are several inboxes that are not shown together yet. */
  onAllInboxes?: () => void
  /** Given while somebody is signed in. */
  accountSettings?: AccountSettings
}

/** The workspaces of one mailbox, and what floats above them. */
export function WorkspaceShell({ source, onAccount, onAllInboxes, accountSettings }: WorkspaceShellProps) {
  const workspace = useSharedWorkspace(source)
  const store = useMailStore(workspace)
  const [style, setStyle] = useWorkspaceStyle()
  const [settings, setSettings] = useState<SettingsTarget | null>(null)
  const [searching, setSearching] = useState(false)
  const openSearch = () => setSearching(true)
  const openSettings = useCallback<OpenSettings>((section, options) => setSettings({ section, ...options }), [])
  const manageAccount = accountSettings ? () => openSettings('account') : onAccount
  return (
    <WorkspaceContext value={workspace}>
      <MailControllerContext value={store}>
        <OpenSettingsContext value={openSettings}>
          {style === 'classic' ? (
            <ClassicFrame
              sidebar={<MailSidebar onAllInboxes={onAllInboxes} />}
              onAccount={manageAccount}
              onSearch={openSearch}
            >
              <MailWorkspace />
            </ClassicFrame>
          ) : (
            <WorkbenchShell onAccount={manageAccount} onSearch={openSearch}>
              <MailSidebar onAllInboxes={onAllInboxes} />
              <MailWorkspace />
            </WorkbenchShell>
          )}
          <ComposerOfMailbox />
          <StatusToast />
          <ContextMenuHost />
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
              onClose={() => setSettings(null)}
            />
          )}
          <Failure />
        </OpenSettingsContext>
      </MailControllerContext>
    </WorkspaceContext>
  )
}

function ComposerOfMailbox() {
  const live = useMail((mail) => mail.readOnly)
  const open = useMail((mail) => mail.composeOpen)
  const writable = useMail(mayCompose)
  if (!open || !writable) return null
  return live ? <LiveComposer /> : <SampleComposeDialog />
}

/** What failed. It stays until the user has seen it. */
function Failure() {
  const { changes, notices } = useWorkspace()
  const failure = useStore(notices, (state) => state.failure)
  const busy = useStore(changes, ({ pending }) => pending.length > 0)
  if (!failure) return null
  const { text, remedy } = failure
  return (
    <div role="alert" className="mail-action-error">
      <span>{text}</span>
      {remedy && (
        <button type="button" disabled={busy} onClick={remedy.run}>
          {remedy.label}
        </button>
      )}
      <IconButton name="x" label="Dismiss action error" onClick={notices.clearFailure} />
    </div>
  )
}
