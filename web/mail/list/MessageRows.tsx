import { memo, type ReactNode, startTransition, useEffect, useMemo, useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { CLASS } from '../../ui/class-names.ts'
import type { Organize } from '../actions.ts'
import { useTagsFor } from '../tags/use-tags.ts'
import { useMail, useMailReader } from '../use-mail.ts'
import { searchTermPattern } from './HighlightedText.tsx'
import { MessageRow } from './MessageRow.tsx'
import { type RowBlock, rowBlocks } from './row-blocks.ts'
import { recipientsReader } from './row-people.ts'

/** Up to so many rows all lie in the document, where the browser's own search finds them. */
const MOST_DRAWN = 1500
/** So far from the visible part rows are drawn, in pixels. */
const NEAR = 1000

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
  const recipientsOf = recipientsReader(useMailReader()().mailboxes)
  const mayStar = useStarRights()
  const chosen = useMemo(() => new Set(checked), [checked])
  const search = useMemo(() => (words === undefined ? undefined : { terms: searchTermPattern(words) }), [words])
  const draw = (row: MailMessage) => (
    <MessageRow
      key={row.id}
      message={row}
      selected={row.id === selected}
      checked={chosen.has(row.id)}
      selectable={selectable}
      recipients={recipientsOf(row)}
      starrable={mayStar(row)}
      search={search}
      tagsFor={showTags ? tagsFor : undefined}
      onOrganize={onOrganize}
    />
  )
  const [cut, setCut] = useState<{ rows: MailMessage[]; blocks: RowBlock<MailMessage>[] }>({ rows: [], blocks: [] })
  const blocks = cut.rows === rows ? cut.blocks : rowBlocks(rows, cut.blocks)
  if (cut.rows !== rows) setCut({ rows, blocks })
  const all = rows.length <= MOST_DRAWN
  return (
    <div>
      {blocks.map(({ key, rows }, index) => (
        <Block
          key={key}
          rows={rows}
          dayBefore={blocks[index - 1]?.rows.at(-1)?.day}
          draw={draw}
          whole={all || rows.some(({ id }) => id === selected)}
        />
      ))}
    </div>
  )
})

interface BlockProps {
  rows: MailMessage[]
  /** That of the row above. */
  dayBefore: string | undefined
  draw(row: MailMessage): ReactNode
  /** Also while it is far away. */
  whole: boolean
}

/** Some rows. In a great list they are drawn while they are near the visible part; else their height stays. */
function Block({ rows, dayBefore, draw, whole }: BlockProps) {
  const element = useRef<HTMLDivElement>(null)
  const [height, setHeight] = useState<number>()
  const days = [...Map.groupBy(rows, ({ day }) => day)]
  // What comes or goes out of sight must not move the rows that somebody is about to click.
  const [guess] = useState(() => {
    const labels = days.filter(([day]) => day !== dayBefore)
    return { '--rows': rows.length, '--labels': labels.length }
  })
  useEffect(() => {
    const block = element.current
    if (whole || !block) return
    const near = (moments: IntersectionObserverEntry[]) => {
      const { isIntersecting, boundingClientRect } = moments.at(-1)!
      const drawn = isIntersecting || block.contains(document.activeElement)
      // Several may come near at once; they are drawn row by row, between frames.
      startTransition(() => setHeight((held) => (drawn ? undefined : (held ?? boundingClientRect.height))))
    }
    const root = block.closest(`.${CLASS.mailList}`)
    const observer = new IntersectionObserver(near, { root, rootMargin: `${NEAR}px 0px` })
    observer.observe(block)
    return () => observer.disconnect()
  }, [whole])
  const far = !whole && height !== undefined
  return (
    <div ref={element} className="message-block" style={{ ...guess, height: far ? height : undefined } as object}>
      {!far &&
        days.map(([day, ofDay]) => (
          <div key={day} className="message-day">
            {day !== dayBefore && <div className={CLASS.dayLabel}>{day}</div>}
            {ofDay.map(draw)}
          </div>
        ))}
    </div>
  )
}
