import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { showInView } from '../../ui/show-in-view.ts'
import { Outage } from '../../workspace/Outage.tsx'
import type { Organize } from '../actions.ts'
import type { MailController } from '../store/mail-controller.ts'
import { useMail } from '../use-mail.ts'
import { BulkBar } from './BulkBar.tsx'
import '../../ui/list-footer.css'

interface ListFooterProps {
  onOrganize: Organize
  onExport(): void
  onCleared(): void
}

export function ListFooter({ onOrganize, onExport, onCleared }: ListFooterProps) {
  const location = useMail(locationText)
  const rows = useMail((mail) => mail.rows.length)
  const total = useMail((mail) => mail.total)
  const searching = useMail((mail) => mail.searching)
  const loading = useMail((mail) => mail.loading)
  const isSelecting = useMail((mail) => mail.checkedRows.length > 0 || mail.bulkProgress !== '')
  if (isSelecting) {
    return (
      // On a small phone that lies on its side, it would be below the window.
      <footer ref={showInView} className={`${CLASS.listFooter} ${CLASS.bulkActions}`}>
        <BulkBar onOrganize={onOrganize} onExport={onExport} onCleared={onCleared} />
      </footer>
    )
  }
  // An open message stays in the list, but under "Unread" it no longer counts.
  const count =
    typeof total === 'number'
      ? `${Math.min(rows, total).toLocaleString()} of ${total.toLocaleString()}`
      : rows.toLocaleString()
  return (
    <footer className={CLASS.listFooter}>
      <Icon name="mail" />
      <Outage>{location}</Outage>
      {/* Screen readers announce the number of results. Until they are loaded, it would be that of the previous list. */}
      <span role={searching ? 'status' : undefined}>{!(searching && loading) && `${count} messages`}</span>
    </footer>
  )
}

function locationText({ searching, searchLocation, live, organizationEnabled }: MailController): string {
  if (searching) return searchLocation
  if (!live) return 'Personal mailbox'
  return organizationEnabled ? 'Connected mail' : 'Read only'
}
