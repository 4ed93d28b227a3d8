import type { MailSource } from '../api/source.ts'
import { MailControllerContext, useMail } from '../mail/useMail.ts'
import { useMailStore } from '../mail/useMailStore.ts'
import { CLASS } from '../ui/class-names.ts'
import { IconButton } from '../ui/IconButton.tsx'
import { StatusToast } from '../ui/StatusToast.tsx'
import { storePage } from './store-page.ts'
import { useWorkspaceStyle } from './use-workspace-style.ts'
import { WorkbenchShell } from './WorkbenchShell.tsx'

interface WorkspaceShellProps {
  source: MailSource
  onAccount?: () => void
}

/** The workspaces of one mailbox, and what floats above them. */
export function WorkspaceShell({ source, onAccount }: WorkspaceShellProps) {
  const store = useMailStore(source, storePage)
  useWorkspaceStyle()
  return (
    <MailControllerContext value={store}>
      <WorkbenchShell onAccount={onAccount}>
        <MailWorkspace />
      </WorkbenchShell>
      <StatusToast />
      <ActionError />
    </MailControllerContext>
  )
}

function MailWorkspace() {
  const section = useMail((mail) => mail.section)
  const rows = useMail((mail) => mail.rows)
  const error = useMail((mail) => mail.error)
  return (
    <div className={CLASS.mailWorkspace} hidden={section !== 'mail'}>
      <section className={CLASS.inboxPane}>
        <ul className={`${CLASS.mailList} scroller`}>
          {rows.map((row) => (
            <li key={row.id}>{row.subject}</li>
          ))}
        </ul>
        {error}
      </section>
    </div>
  )
}

/** A change that failed. It stays until the user has seen it. */
function ActionError() {
  const error = useMail((mail) => mail.actionError)
  const busy = useMail((mail) => mail.actionBusy)
  const clear = useMail((mail) => mail.clearActionError)
  const retry = useMail((mail) => mail.retry)
  if (!error) return null
  const refresh = () => {
    clear()
    retry()
  }
  return (
    <div role="alert" className="mail-action-error">
      <span>{error}</span>
      <button type="button" disabled={busy} onClick={refresh}>
        Refresh mail
      </button>
      <IconButton name="x" label="Dismiss action error" onClick={clear} />
    </div>
  )
}
