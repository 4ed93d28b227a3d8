import { memo, useMemo } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { CLASS } from '../../ui/class-names.ts'
import { useTagsFor } from '../tags/use-tags.ts'
import { useMail, useMailReader } from '../use-mail.ts'
import { searchTermPattern } from './HighlightedText.tsx'
import { MessageRow } from './MessageRow.tsx'
import type { Organize } from './row-actions.ts'

interface MessageRowsProps {
  rows: MailMessage[]
  selected: string | null
  checked: string[]
  selectable: boolean
  /** What was searched for; absent while no search is shown. */
  words?: string
  showTags: boolean
  onOrganize: Organize
}

/** Which messages can be starred. A thousand rows that ask for themselves at every change would hold up the page. */
function useStarRights(): (message: MailMessage) => boolean {
  const read = useMailReader()
  useMail(({ organizationEnabled, outdated, mailboxes }) => {
    return organizationEnabled && !outdated && mailboxes.map(({ myRights }) => Number(myRights.maySetKeywords)).join('')
  })
  return (message) => read().permittedFlag(message, '$flagged')
}

/** The state of the mail changes many times for each click; the rows are looked at only when it concerns them. */
export const MessageRows = memo(function MessageRows(props: MessageRowsProps) {
  const { rows, selected, checked, selectable, words, showTags, onOrganize } = props
  const tagsFor = useTagsFor()
  const mayStar = useStarRights()
  const chosen = useMemo(() => new Set(checked), [checked])
  const search = useMemo(() => (words === undefined ? undefined : { terms: searchTermPattern(words) }), [words])
  return (
    <div>
      {[...Map.groupBy(rows, ({ day }) => day)].map(([day, ofDay]) => (
        <div key={day} className="message-day" style={{ '--rows': ofDay.length } as object}>
          <div className={CLASS.dayLabel}>{day}</div>
          {ofDay.map((row) => (
            <MessageRow
              key={row.id}
              message={row}
              selected={row.id === selected}
              checked={chosen.has(row.id)}
              selectable={selectable}
              starrable={mayStar(row)}
              search={search}
              tagsFor={showTags ? tagsFor : undefined}
              onOrganize={onOrganize}
            />
          ))}
        </div>
      ))}
    </div>
  )
})
