/*
 * Draws the two halves of a mail screen from fixed sample data: a list of messages and one opened
 * message. The list turns each entry of a constant array into a row, and the URL parameters choose
 * between rows and an empty state, and between two footers. The reader takes no data from the
 * list. Its text is written out to match the first row, which is the one drawn as selected, so a
 * change to that row has to be repeated there. Neither half keeps React state.
 */
import type { ReactNode } from 'react'
import { Avatar } from '../Avatar.tsx'
import { EmptyState } from '../EmptyState.tsx'
import { Icon } from '../Icon.tsx'
import { IconButton } from '../IconButton.tsx'
import { LoadMore } from '../LoadMore.tsx'
import { parameters } from './url-parameters.ts'

/**
 * Maps a tag's name to its color, which reaches the style sheets as the custom property
 * `--tag-color`. The keys also form the type of `Row.tag`, so a new tag has to be added here
 * before a row can use it. The reader takes the color of its Family chip from here too.
 */
export const TAGS = { Family: '#ef8f6b', Travel: '#6bb8ef', Invoices: '#c9a2f2' }

/**
 * What a row shows. The four required strings are printed as they are, and an optional field that
 * is left out leaves out its element or class.
 */
interface Row {
  /**
   * Put this only on the first row of a day, since it draws a heading above that row. Rows without
   * it fall under the last heading before them: "Today" covers the first four rows, and
   * "Yesterday" starts at the fifth. Moving a row can therefore change its day.
   */
  day?: string
  from: string
  /**
   * Also the React key of the row, so two rows can't have the same subject.
   */
  subject: string
  preview: string
  /**
   * Plain text that nothing sorts by. The order of the array is the order on the screen, so keep
   * the newest first within a day.
   */
  time: string
  unread?: boolean
  star?: boolean
  /**
   * The number beside the sender, which also gives the row the class `grouped`. Leave it out when
   * there is nothing to count. Don't set it to 0, because React prints a 0 that stands before
   * `&&`.
   */
  count?: number
  tag?: keyof typeof TAGS
  /**
   * Ready-made content for a row's extra line, such as a button with a code, or a label with a
   * file count. The row only wraps it in a `div`.
   */
  extras?: ReactNode
}

/**
 * The samples differ on purpose-relevant points: with and without a day, unread or read, starred,
 * counted, tagged, with extras, and one long subject. The last row has just the required fields.
 * There are ten rows, and the texts "10 of 1,204 messages" in the list and "1 of 10" in the reader
 * are written by hand, so adding a row means changing them too.
 */
const ROWS: Row[] = [
  {
    day: 'Today',
    from: 'Maren Ostergaard',
    subject: 'Saturday at the lake',
    preview: 'The boat is back in the water and the forecast is kind. Shall we say ten o’clock at the pier?',
    time: '10:42',
    unread: true,
    star: true,
    count: 3,
    tag: 'Family',
  },
  {
    from: 'Northline Bank',
    subject: 'Your verification code',
    preview: 'Your code is 418 207. It is good for ten minutes. We never ask for it on the phone.',
    time: '10:17',
    unread: true,
    extras: (
      <button type="button" className="code-copy compact">
        <strong>418 207</strong>
        <Icon name="copy" />
      </button>
    ),
  },
  {
    from: 'Teodor Vance',
    subject: 'Re: The photo frame is working',
    preview: 'It turned out to be the cable after all. I have put the new pictures on it, have a look tonight.',
    time: '09:58',
    count: 7,
    tag: 'Travel',
  },
  {
    from: 'Ines Carvalho',
    subject: 'Floor plan, second draft, with the larger window on the south side',
    preview: 'Attached are the plan and two sketches. The wall can go if we keep the beam.',
    time: '08:30',
    extras: (
      <>
        <span className="row-label">House</span>
        <span className="row-files">
          <Icon name="paperclip" />3 files
        </span>
      </>
    ),
  },
  {
    day: 'Yesterday',
    from: 'The Slow Almanac',
    subject: 'What the hedgerow knows about winter',
    preview: 'Seven things to gather before the first frost, and one to leave alone.',
    time: '18:05',
    unread: true,
  },
  {
    from: 'Jonas Albrecht',
    subject: 'Rehearsal moved to Thursday',
    preview: 'Same room, half past seven. Bring the second part, we start with the slow movement.',
    time: '16:44',
    star: true,
  },
  {
    from: 'Fjordline Ferries',
    subject: 'Your booking 7F-20931 is confirmed',
    preview: 'Departure 06:40 from pier 3. Please be at the gate half an hour before.',
    time: '12:20',
    tag: 'Invoices',
  },
  {
    from: 'Amara Okafor',
    subject: 'Notes from the reading group',
    preview: 'Everybody liked the middle chapters best. Next time we meet at my place.',
    time: '07:51',
    count: 2,
  },
  {
    day: '18 December',
    from: 'Oakfield Library',
    subject: 'Two books are due soon',
    preview: 'You can renew them once more from your account.',
    time: '15:02',
  },
  { from: 'Søren Lindqvist', subject: 'Re: Re: Firewood', preview: 'Two cubic meters, dry, on Friday.', time: '11:36' },
]

/**
 * Returns a fragment because the day's heading is a sibling in front of the row, not a part of it.
 * The heading thus stays outside the row's focus and its label.
 */
function MessageRow({ row, selected }: { row: Row; selected: boolean }) {
  // Conditions that don't hold leave `undefined` or `false` in the array, which `filter(Boolean)`
  // removes before joining. The first row is unread, has a count of 3 and is selected, which gives
  // "message-row unread grouped selected". The last row gives just "message-row".
  const classes = ['message-row', row.unread && 'unread', row.count && 'grouped', selected && 'selected']
  // The checkbox is uncontrolled: the browser keeps its tick, and ticking it changes neither
  // `selected` nor the footer. The tag's style needs the cast to `object` because React's style
  // type doesn't know custom properties such as `--tag-color`.
  return (
    <>
      {row.day && <div className="day-label">{row.day}</div>}
      <div
        className={classes.filter(Boolean).join(' ')}
        role="listitem"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: Enter opens the row
        tabIndex={0}
        aria-label={`${row.from}: ${row.subject}`}
      >
        <input type="checkbox" className="row-check" aria-label={`Select message from ${row.from}`} />
        {row.unread && <span className="unread-dot" />}
        <span className="row-sender">
          <span>{row.from}</span>
          {row.count && <span className="thread-count">{row.count}</span>}
        </span>
        <time className="row-time">{row.time}</time>
        <span className="row-subject">{row.subject}</span>
        <span className="row-preview">{row.preview}</span>
        {row.extras && <div className="row-extras">{row.extras}</div>}
        <button type="button" className={row.star ? 'row-star starred' : 'row-star'} aria-label="Star message">
          <Icon name="star" />
        </button>
        {row.tag && (
          <div className="tag-chips">
            <button
              type="button"
              className="tag-chip"
              style={{ '--tag-color': TAGS[row.tag], '--tag-ink': '#000' } as object}
            >
              {row.tag}
            </button>
          </div>
        )}
      </div>
    </>
  )
}

/**
 * Two parameters change the picture independently: `page=empty` replaces the rows, and `bulk`
 * replaces the footer, so both can be combined in one URL.
 */
export function MessageList() {
  // Only the presence of the parameter counts, not its value: `?bulk`, `?bulk=1` and even
  // `?bulk=0` all show the footer with the bulk actions.
  const bulk = parameters.has('bulk')
  // The selection is fixed to index 0, so that the list agrees with the message in the reader.
  // `LoadMore` is never busy and gets an empty `onLoad`, so asking for more adds no rows. The
  // pressed filter and the counts are constants as well.
  return (
    <section className="inbox-pane" aria-label="Message list">
      <header className="list-header">
        <h1>Inbox</h1>
        <span className="unread-count">12 unread</span>
        <div className="list-filters">
          <div className="filter-segments" role="group" aria-label="Show">
            <button type="button" aria-pressed>
              All mail
            </button>
            <button type="button" aria-pressed={false}>
              Unread
            </button>
            <button type="button" aria-pressed={false}>
              Attachments
            </button>
          </div>
          <div className="list-tools">
            <IconButton name="rows-3" label="List density" />
            <IconButton name="arrow-down-wide-narrow" label="Reverse message order" />
            <IconButton name="rotate-cw" label="Refresh mail" action="refresh" />
          </div>
        </div>
      </header>
      <div className="mail-list">
        {parameters.get('page') === 'empty' ? (
          <EmptyState icon="inbox" title="No messages in this view." />
        ) : (
          ROWS.map((row, index) => <MessageRow key={row.subject} row={row} selected={index === 0} />)
        )}
        <LoadMore busy={false} count={ROWS.length} onLoad={() => {}}>
          Load more messages
        </LoadMore>
      </div>
      {bulk ? (
        <footer className="list-footer has-bulk-actions">
          <IconButton name="x" label="Clear selection" />
          <span className="bulk-progress">3 selected</span>
          <IconButton name="trash-2" label="Move selected to Trash" />
          <IconButton name="archive" label="Archive selected" />
          <IconButton name="ellipsis" label="More selected message actions" />
        </footer>
      ) : (
        <footer className="list-footer">
          <Icon name="mail" />
          <span>Connected mail</span>
          <span>10 of 1,204 messages</span>
        </footer>
      )}
    </section>
  )
}

/**
 * Has no props and reads no parameters, so it shows the same message whatever the list shows, even
 * beside the empty list.
 */
export function Reader() {
  // Two small arrays keep repeated markup short. For the attachments, the index serves as a
  // condition: 0 gives the file icon and "348 KB", 1 gives the image icon and "2.1 MB", and a
  // third name would get the values of the second. The footer's entries are icon, name and extra
  // class. An empty class becomes `undefined`, so that React leaves out the attribute, and the
  // name is also the key and has to be unique. "Previous message" is disabled because the position
  // is the first of ten.
  return (
    <section className="reader-pane" aria-label="Message">
      <div className="reader-toolbar">
        <div>
          <IconButton name="arrow-left" label="Back to inbox" />
          <IconButton name="trash-2" label="Move to Trash" />
          <IconButton name="archive" label="Archive" />
          <span className="toolbar-separator" />
          <IconButton name="mail" label="Mark unread" action="unread" />
          <IconButton name="star" label="Unstar message" className="reader-star starred" />
          <IconButton name="download" label="Download original (.eml)" className="reader-download-compact" />
          <span className="hero-tools">
            <IconButton name="contrast" label="Original colors" />
          </span>
          <IconButton name="ellipsis" label="More message actions" />
        </div>
        <div>
          <IconButton name="maximize-2" label="Full screen message" className="reader-expand" />
          <IconButton name="x" label="Clear message selection" />
          <span className="position">1 of 10</span>
          <IconButton name="chevron-up" label="Previous message" disabled />
          <IconButton name="chevron-down" label="Next message" />
        </div>
      </div>
      <div className="reader-scroll scroller">
        <section className="conversation-panel" aria-label="Conversation">
          <button type="button" className="conversation-toggle" aria-expanded={false}>
            <Icon name="messages-square" />3 messages in this conversation
            <Icon name="chevron-down" />
          </button>
        </section>
        <article className="reading animate">
          <div className="reading-hero">
            <div className="reading-meta">
              <button type="button" className="mail-tag-chip" style={{ '--tag-color': TAGS.Family } as object}>
                <i className="tag-dot" />
                Family
              </button>
            </div>
            <h2>Saturday at the lake</h2>
            <div className="sender-line">
              <Avatar name="Maren Ostergaard" />
              <div className="sender-name">
                <strong>Maren Ostergaard</strong>
                <span>maren@ostergaard.example</span>
                <button type="button" className="sender-badge" aria-label="Sender verified. Show checks">
                  <Icon name="check" />
                </button>
              </div>
              <button type="button" className="recipients recipient-summary">
                to Elin Vale, Teodor Vance +1
              </button>
              <div className="sent-time">
                Today, 10:42<small>Inbox · Personal</small>
              </div>
              <IconButton name="chevron-down" label="Sender details" className="sender-details" />
            </div>
            <div className="hero-status">
              <button type="button" className="unsubscribe-button">
                <Icon name="mail-x" />
                Unsubscribe
              </button>
            </div>
          </div>
          <div className="letter">
            <fieldset className="message-bar" aria-label="Images in this message">
              <Icon name="image" />
              <span>Images hidden</span>
              <button type="button">Show images</button>
              <button type="button" className="quiet">
                Always show from this sender
              </button>
            </fieldset>
            <div className="live-body">
              <p className="plain-email">Hello both,</p>
              <p className="plain-email">
                the boat is back in the water and the forecast is kind: light wind from the west, eighteen degrees by
                noon. Shall we say ten o’clock at the pier? I bring bread, cheese and the good thermos. Somebody should
                bring the map, because I have never once found the second island without it.
              </p>
              <p className="plain-email">
                If you would like to stay the night, the cabin has three beds and a stove that works when you talk to it
                nicely. The plan and last year’s pictures are attached.
              </p>
              <p className="plain-email">Maren</p>
            </div>
            <section className="attachments">
              <h3>
                <Icon name="paperclip" />2 attachments
              </h3>
              {['Lake map, north shore.pdf', 'Pier in June.jpg'].map((name, index) => (
                <div key={name} className="attachment-block">
                  <button type="button" className="attachment">
                    <Icon name={index ? 'image' : 'file-text'} />
                    <strong>{name}</strong>
                    <small>{index ? '2.1 MB' : '348 KB'}</small>
                    <Icon name="arrow-down-to-line" />
                  </button>
                </div>
              ))}
            </section>
          </div>
          <div className="reply-slot">
            <div className="quick-reply">
              <textarea rows={1} placeholder="Reply to Maren…" aria-label="Quick reply" />
            </div>
          </div>
        </article>
      </div>
      <footer className="reader-footer">
        <div className="action-pill">
          {[
            ['trash-2', 'Trash', 'delete-action'],
            ['archive', 'Archive', ''],
            ['forward', 'Forward', ''],
            ['folder-input', 'Move', ''],
            ['tag', 'Labels', ''],
          ].map(([icon, name, extra]) => (
            <button key={name} type="button" className={extra || undefined} aria-label={name}>
              <Icon name={icon!} />
              <span>{name}</span>
            </button>
          ))}
        </div>
        <button type="button" className="reply-orb">
          <Icon name="reply" />
          Reply
        </button>
      </footer>
    </section>
  )
}
