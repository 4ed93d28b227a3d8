import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useOutage } from '../../workspace/use-outage.ts'
import type { Organize } from '../actions.ts'
import type { MailController } from '../store/record.ts'
import { useMail } from '../use-mail.ts'
import { BulkBar } from './BulkBar.tsx'
import '../../ui/list-footer.css'

interface ListFooterProps {
  onOrganize: Organize
  onExport(): void
  onCleared(): void
}

export function ListFooter({ onOrganize, onExport, onCleared }: ListFooterProps) {
  const outage = useOutage()
  const place = useMail(placeText)
  const rows = useMail((mail) => mail.rows.length)
  const total = useMail((mail) => mail.total)
  const searching = useMail((mail) => mail.searching)
  const choosing = useMail((mail) => mail.checkedRows.length > 0 || mail.bulkProgress !== '')
  if (choosing) {
    return (
      <footer className={`${CLASS.listFooter} ${CLASS.bulkActions}`}>
        <BulkBar onOrganize={onOrganize} onExport={onExport} onCleared={onCleared} />
      </footer>
    )
  }
  const shown =
    typeof total === 'number' ? `${rows.toLocaleString()} of ${total.toLocaleString()}` : rows.toLocaleString()
  return (
    <footer className={CLASS.listFooter}>
      <Icon name="mail" />
      <span>{outage || place}</span>
      {/* Whoever searches hears how much was found. */}
      <span role={searching ? 'status' : undefined}>{shown} messages</span>
    </footer>
  )
}

function placeText({ searching, searchLocation, live, organizationEnabled }: MailController): string {
  if (searching) return searchLocation
  if (!live) return 'Personal mailbox'
  return organizationEnabled ? 'Connected mail' : 'Read only'
}
