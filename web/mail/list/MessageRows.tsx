import { memo, type ReactNode, useDeferredValue, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { CLASS } from '../../ui/class-names.ts'
import type { Organize } from '../actions.ts'
import { useTagsFor } from '../tags/use-tags.ts'
import { useMail, useMailReader } from '../use-mail.ts'
import { BlockRenderer } from './block-renderer.ts'
import { searchTermPattern } from './HighlightedText.tsx'
import { MessageRow } from './MessageRow.tsx'
import { type RowBlock, rowBlocks } from './row-blocks.ts'
import { createRecipientsText } from './row-people.ts'

/** Up to this number, all rows are rendered, so that the search of the browser finds them. */
const MAX_RENDERED_ROWS = 1500
interface MessageRowsProps {
  rows: MailMessage[]
  selected: string | null
  checked: string[]
  selectable: boolean
  /** The search words. Undefined if no search is shown. */
  words?: string
  /** The name of the current folder. */
  folder: string
  showTags: boolean
  onOrganize: Organize
}

/**
 * Returns which messages can be starred. Computed for all rows together: thousands of subscriptions would slow down the
 * page.
 */
function useStarRights(): (message: MailMessage) => boolean {
  const getMail = useMailReader()
  useMail(({ organizationEnabled, outdated, mailboxes }) => {
    return organizationEnabled && !outdated && mailboxes.map(({ myRights }) => Number(myRights.maySetKeywords)).join('')
  })
  return (message) => getMail().permittedFlag(message, '$flagged')
}

/** Memoized, because the mail state changes several times per click, mostly without affecting the rows. */
export const MessageRows = memo(function MessageRows(props: MessageRowsProps) {
  const { rows, selected, checked, selectable, words, folder, showTags, onOrganize } = props
  const tagsFor = useTagsFor()
  const recipientsOf = createRecipientsText(useMailReader()().mailboxes)
  const mayStar = useStarRights()
  const checkedIds = useMemo(() => new Set(checked), [checked])
  const search = useMemo(() => (words === undefined ? undefined : { terms: searchTermPattern(words) }), [words])
  const renderRow = (row: MailMessage) => (
    <MessageRow
      key={row.id}
      message={row}
      selected={row.id === selected}
      checked={checkedIds.has(row.id)}
      selectable={selectable}
      recipients={recipientsOf(row)}
      starrable={mayStar(row)}
      search={search}
      folder={folder}
      tagsFor={showTags ? tagsFor : undefined}
      onOrganize={onOrganize}
    />
  )
  const { blocks, isNewList } = useBlocks(rows)
  const rendersAll = rows.length <= MAX_RENDERED_ROWS
  const [renderer] = useState(() => new BlockRenderer())
  return (
    <div>
      {blocks.map(({ key, rows }, index) => (
        <Block
          key={key}
          rows={rows}
          isDeferred={isNewList && index > 0}
          dayBefore={blocks[index - 1]?.rows.at(-1)?.day}
          renderRow={renderRow}
          renderer={rendersAll ? undefined : renderer}
          alwaysRender={rows.some(({ id }) => id === selected)}
        />
      ))}
    </div>
  )
})

/** Divides the rows into blocks. Also returns whether they have replaced another list. */
function useBlocks(rows: MailMessage[]) {
  const [last, setLast] = useState({
    rows: [] as MailMessage[],
    blocks: [] as RowBlock<MailMessage>[],
    isNewList: true,
  })
  if (last.rows === rows) return last
  const blocks = rowBlocks(rows, last.blocks)
  const next = { rows, blocks, isNewList: !last.blocks.some(({ key }) => key === blocks[0]?.key) }
  setLast(next)
  return next
}

interface BlockProps {
  rows: MailMessage[]
  /** Whether the rows are rendered after those of the first block, which therefore appear sooner. */
  isDeferred: boolean
  /** The day of the row above. */
  dayBefore: string | undefined
  renderRow(row: MailMessage): ReactNode
  /** Undefined if all rows are rendered. */
  renderer: BlockRenderer | undefined
  /** Whether to render the rows even if they are far from the visible part. */
  alwaysRender: boolean
}

/**
 * A block of rows. In a long list, its rows are rendered only near the visible part. Otherwise, the block only keeps
 * its height.
 */
function Block({ rows, isDeferred, dayBefore, renderRow, renderer, alwaysRender }: BlockProps) {
  const element = useRef<HTMLDivElement>(null)
  /** "near" the visible part, or the height of a row while they aren't rendered. Undefined until it was measured. */
  const [place, setPlace] = useState<'near' | number>()
  // The block may get or lose rows while it isn't rendered.
  const updatePlace = useEffectEvent((next: 'near' | number) => setPlace(next === 'near' ? next : next / rows.length))
  const days = [...Map.groupBy(rows, ({ day }) => day)]
  // An estimate of the height for the style sheet, so that blocks outside of the visible part don't move the rows that
  // somebody is about to click.
  const [estimate] = useState(() => {
    const labels = days.filter(([day]) => day !== dayBefore)
    return { '--rows': rows.length, '--labels': labels.length }
  })
  useEffect(() => renderer?.watch(element.current!, (next) => updatePlace(next)), [renderer])
  const isRendered = useDeferredValue(true, !isDeferred) || alwaysRender
  const height = renderer && !alwaysRender && typeof place === 'number' ? place * rows.length : undefined
  const classes = ['message-block', !isRendered && 'waiting', renderer && place === 'near' && 'near']
  return (
    <div ref={element} className={classes.filter(Boolean).join(' ')} style={{ ...estimate, height } as object}>
      {isRendered &&
        height === undefined &&
        days.map(([day, ofDay]) => (
          <div key={day} className="message-day">
            {day !== dayBefore && (
              <div className={CLASS.dayLabel}>
                <bdi>{day}</bdi>
              </div>
            )}
            {ofDay.map(renderRow)}
          </div>
        ))}
    </div>
  )
}
