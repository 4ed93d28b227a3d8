import { memo, type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { CLASS } from '../../ui/class-names.ts'
import type { Organize } from '../actions.ts'
import { useTagsFor } from '../tags/use-tags.ts'
import { useMail, useMailReader } from '../use-mail.ts'
import { DrawingTurns } from './drawing-turns.ts'
import { searchTermPattern } from './HighlightedText.tsx'
import { MessageRow } from './MessageRow.tsx'
import { type RowBlock, rowBlocks } from './row-blocks.ts'
import { recipientsReader } from './row-people.ts'

/** Up to so many rows all lie in the document, where the browser's own search finds them. */
const MOST_DRAWN = 1500
interface MessageRowsProps {
  rows: MailMessage[]
  selected: string | null
  checked: string[]
  selectable: boolean
  /** What was searched for; absent while no search is shown. */
  words?: string
  /** The name of the folder that is shown. */
  folder: string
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
  const { rows, selected, checked, selectable, words, folder, showTags, onOrganize } = props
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
      folder={folder}
      tagsFor={showTags ? tagsFor : undefined}
      onOrganize={onOrganize}
    />
  )
  const [cut, setCut] = useState<{ rows: MailMessage[]; blocks: RowBlock<MailMessage>[] }>({ rows: [], blocks: [] })
  const blocks = cut.rows === rows ? cut.blocks : rowBlocks(rows, cut.blocks)
  if (cut.rows !== rows) setCut({ rows, blocks })
  const all = rows.length <= MOST_DRAWN
  const [turns] = useState(() => new DrawingTurns())
  return (
    <div>
      {blocks.map(({ key, rows }, index) => (
        <Block
          key={key}
          rows={rows}
          dayBefore={blocks[index - 1]?.rows.at(-1)?.day}
          draw={draw}
          turns={all ? undefined : turns}
          whole={rows.some(({ id }) => id === selected)}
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
  /** Absent where all rows are drawn. */
  turns: DrawingTurns | undefined
  /** Also while it is far away. */
  whole: boolean
}

/** Some rows. In a great list they are drawn while they are near the visible part; else their height stays. */
function Block({ rows, dayBefore, draw, turns, whole }: BlockProps) {
  const element = useRef<HTMLDivElement>(null)
  /** How high it is while it is far away; nothing until that is known. */
  const [place, setPlace] = useState<'near' | number>()
  const days = [...Map.groupBy(rows, ({ day }) => day)]
  // What comes or goes out of sight must not move the rows that somebody is about to click.
  const [guess] = useState(() => {
    const labels = days.filter(([day]) => day !== dayBefore)
    return { '--rows': rows.length, '--labels': labels.length }
  })
  useEffect(() => turns?.watch(element.current!, setPlace), [turns])
  const height = turns && !whole && place !== 'near' ? place : undefined
  return (
    <div
      ref={element}
      className={turns && place === 'near' ? 'message-block near' : 'message-block'}
      style={{ ...guess, height } as object}
    >
      {height === undefined &&
        days.map(([day, ofDay]) => (
          <div key={day} className="message-day">
            {day !== dayBefore && <div className={CLASS.dayLabel}>{day}</div>}
            {ofDay.map(draw)}
          </div>
        ))}
    </div>
  )
}
