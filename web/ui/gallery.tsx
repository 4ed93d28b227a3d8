/**
 * The living style page: `npx vite`, then /ui/gallery.html?look=vector&page=mail. It shows the markup that the style
 * sheets expect, on made-up mail. It is no part of the built page.
 */
import { type ReactNode, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { Alert } from './Alert.tsx'
import { Avatar } from './Avatar.tsx'
import { BrandLockup } from './BrandLockup.tsx'
import { EmptyState } from './EmptyState.tsx'
import { GalleryDialog } from './GalleryDialog.tsx'
import { ICONS_BY_NAME, Icon } from './Icon.tsx'
import { IconButton } from './IconButton.tsx'
import { LoadMore } from './LoadMore.tsx'
import { PopoverMenu } from './PopoverMenu.tsx'
import { ProgressLine } from './ProgressLine.tsx'
import { SegmentedControl } from './SegmentedControl.tsx'
import { SettingsBlock } from './SettingsBlock.tsx'
import { SettingsRow, SettingsSelectRow, SettingsSwitchRow } from './SettingsRow.tsx'
import { StatusLine } from './StatusLine.tsx'
import { WORKSPACE_STYLES } from './workspace-styles.ts'
import './gallery-styles.ts'

/**
 * The address is read once, when the page loads, and decides everything that is shown at first.
 * `page`, `look`, `density` and `body` are used by their value. `bulk`, `drawer` and `dialog` only
 * have to be present, so `?bulk=0` shows the bulk actions just as `?bulk` does.
 */
const parameters = new URLSearchParams(location.search)
/**
 * Measured once, so resizing the window changes the markup of `Workbench` only after a reload. A
 * width of 1000 pixels still counts as narrow, 1001 doesn't. It chooses which elements exist at
 * all, which a style sheet can't do.
 */
const narrow = innerWidth <= 1000
/**
 * Stands in for callbacks that a component expects but that have no effect here: loading more
 * messages, and the choice of when a message is marked as read.
 */
const nothing = () => {}

/**
 * Each entry is an id, an icon and a visible name. `as const` keeps them as tuples of exactly
 * three strings, so destructuring yields no undefined values and needs no assertions. `Sections`
 * and `ClassicFrame` both draw from this table and compare the id with "mail" to mark the current
 * section, so that id has to stay.
 */
const SECTIONS = [
  ['mail', 'mail', 'Mail'],
  ['calendar', 'calendar-days', 'Calendar'],
  ['contacts', 'contact-round', 'Contacts'],
  ['files', 'files', 'Files'],
] as const

/**
 * With `role="img"` and a label, a screen reader announces the whole block as one picture with one
 * name, instead of reading the name, the image and the small line separately. `Workbench` shows it
 * in the title bar on wide windows and inside the opened navigation on narrow ones.
 */
function Brand() {
  return (
    <div className="wb-brand" role="img" aria-label="Tavro by Corvane Works">
      <strong>Tavro</strong>
      <img src="./brand/tavro-mark.svg" alt="" />
      <small>by Corvane Works</small>
    </div>
  )
}

/**
 * The current section is marked by `aria-current`, and undefined leaves the attribute out for the
 * others. The label repeats the visible name, so a button keeps its name even where a style hides
 * the text. With `?drawer` on a narrow window, this list is rendered twice, in the navigation and
 * above the page header. It therefore must not contain ids that have to be unique in the document.
 */
function Sections() {
  return (
    <nav className="concept-apps" aria-label="Applications">
      {SECTIONS.map(([id, icon, name]) => (
        <button
          key={id}
          type="button"
          data-app={id}
          aria-label={name}
          aria-current={id === 'mail' ? 'page' : undefined}
        >
          <span className="concept-app-icon">
            <Icon name={icon} />
          </span>
          {name}
        </button>
      ))}
    </nav>
  )
}

/**
 * The field has no state in React: the browser keeps what is typed, and nothing is searched.
 * `Workbench` places the box either in the title bar or in the page header, depending on `narrow`,
 * so that there is one search field at a time.
 */
function SearchBox() {
  return (
    <div className="global-search">
      <Icon name="search" />
      <input type="search" placeholder="Search all mail" aria-label="Search all mail" />
      <IconButton name="settings-2" label="Search options" />
    </div>
  )
}

/**
 * Used in several places at once, in the navigation and in the header of narrow windows or of the
 * classic page. The surrounding element has to decide about size and position, because the button
 * gets the same classes everywhere.
 */
function Compose() {
  return (
    <button type="button" className="hero-compose compose wb-primary">
      <Icon name="file-pen-line" />
      Compose
    </button>
  )
}

/**
 * The row contains up to two buttons side by side, because a button can't contain another one. The
 * fold button depends on the name "Projects", so renaming that folder in `Navigation` also removes
 * its arrow. The number is compared with 0 instead of being tested directly, since React would
 * otherwise print the 0.
 */
function Folder({ icon, name, count = 0, depth = 0, selected = false }: FolderProps) {
  // An indented row gets its padding from its depth: 15 + 1 * 12 = 27 pixels for "Lake house". At
  // depth 0 there is no inline style at all, so the style sheet decides about the padding of
  // top-level folders.
  return (
    <div className="nav-row" style={depth ? { paddingInlineStart: 15 + depth * 12 } : undefined}>
      {name === 'Projects' && (
        <button type="button" className="nav-fold" aria-label="Collapse Projects folders" aria-expanded>
          <Icon name="chevron-down" />
        </button>
      )}
      <button
        type="button"
        className={selected ? 'navitem selected' : 'navitem'}
        aria-current={selected ? 'page' : undefined}
        title={name}
      >
        <Icon name={icon} />
        <span>{name}</span>
        {count > 0 && <b>{count}</b>}
      </button>
    </div>
  )
}

/**
 * Only the icon and the name are required. `Folder` fills in the rest, so a plain row has no
 * number, no indentation and no selection.
 */
interface FolderProps {
  icon: string
  name: string
  count?: number
  /**
   * Only affects the indentation. It doesn't connect a folder with its parent, which has to be the
   * nearest row above with a smaller depth.
   */
  depth?: number
  selected?: boolean
}

/**
 * The folders are a flat list in the order in which they appear. "Lake house" and "Photo frame"
 * look like children of "Projects" only because they follow it with a depth of 1. The arrows fold
 * nothing, and `aria-expanded` stays true. The storage meter isn't calculated either: 3.4 of 15 GB
 * is 22.7 percent, written as a width of 23%, so the text and the bar have to be changed together.
 */
function Navigation() {
  return (
    <div className="workspace-mail-navigation">
      <div className="nav-heading">
        <button type="button" aria-label="Collapse mailboxes" aria-expanded>
          MAILBOXES
          <Icon name="chevron-down" />
        </button>
      </div>
      <Folder icon="inbox" name="Inbox" count={12} selected />
      <Folder icon="file-pen-line" name="Drafts" count={2} />
      <Folder icon="send" name="Sent" />
      <Folder icon="archive" name="Archive" />
      <Folder icon="folder" name="Junk" count={4} />
      <Folder icon="trash-2" name="Trash" />
      <Folder icon="folder" name="Projects" />
      <Folder icon="folder" name="Lake house" depth={1} count={1} />
      <Folder icon="folder" name="Photo frame" depth={1} />
      <div className="nav-heading">
        <button type="button" aria-label="Collapse tags" aria-expanded>
          TAGS
          <Icon name="chevron-down" />
        </button>
        <IconButton name="plus" label="Manage message tags" />
      </div>
      {Object.entries(TAGS).map(([name, color]) => (
        <div key={name} className="nav-row">
          <button type="button" className="navitem">
            <i className="tag-dot" style={{ '--tag-color': color } as object} />
            <span>{name}</span>
          </button>
        </div>
      ))}
      <div className="storage-meter ok">
        <p className="storage-meter-label">
          <span>Storage</span>
          <span>3.4 GB of 15 GB</span>
        </p>
        <div className="storage-meter-bar">
          <span style={{ width: '23%' }} />
        </div>
      </div>
    </div>
  )
}

/**
 * The color of each tag by its name. Navigation, message rows and the reader take their colors
 * from here, so a tag looks the same in all three. They pass it on as the custom property
 * `--tag-color`, and the cast to `object` is needed there because React's style type doesn't know
 * such properties. The keys are also the type of `Row.tag`, so a misspelled tag in `ROWS` doesn't
 * compile. The reader uses `Family` by name.
 */
const TAGS = { Family: '#ef8f6b', Travel: '#6bb8ef', Invoices: '#c9a2f2' }

/**
 * What a row shows depends on which optional fields are set, so the sample rows can cover
 * different combinations of marks, chips and additional lines. A field that is left out adds no
 * element.
 */
interface Row {
  /**
   * Set only on the first row of a day. `MessageRow` doesn't compare rows, so a day on the second
   * one as well would draw its heading twice.
   */
  day?: string
  from: string
  subject: string
  preview: string
  time: string
  unread?: boolean
  star?: boolean
  /**
   * Leave it out for a single message instead of using 0, which React would print as text in the
   * row. Any number set here also adds the class `grouped`.
   */
  count?: number
  tag?: keyof typeof TAGS
  /**
   * Elements for the additional line of a row, such as a code to copy or the number of files. They
   * may be buttons, because the row itself is a `div` and not a button.
   */
  extras?: ReactNode
}

/**
 * The rows are shown in this order, newest first, and nothing sorts them or groups them by day.
 * Subjects serve as React keys and therefore have to be unique. The first row is drawn as selected
 * and belongs to the message that is written out in `Reader`, so its sender, subject, time and tag
 * have to match there. "10 of 1,204 messages" and "1 of 10" are fixed texts, so adding a row means
 * changing them too.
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
  { from: 'Søren Lindqvist', subject: 'Re: Re: Firewood', preview: 'Two cubic metres, dry, on Friday.', time: '11:36' },
]

/**
 * Returns a fragment, because the day heading stands in front of the row and isn't part of it.
 * Otherwise the heading would belong to the list item of the first message of that day. The
 * checkbox is left to the browser, so ticking it changes neither the class `selected` nor the bar
 * with the bulk actions.
 */
function MessageRow({ row, selected }: { row: Row; selected: boolean }) {
  // Fields that aren't set leave undefined or false in this array, and they are filtered out
  // before joining. The first row gets "message-row unread grouped selected", the one from Teodor
  // Vance only "message-row grouped".
  const classes = ['message-row', row.unread && 'unread', row.count && 'grouped', selected && 'selected']
  return (
    <>
      {row.day && <div className="day-label">{row.day}</div>}
      {/* biome-ignore lint/a11y/useSemanticElements: rows hold buttons of their own */}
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
 * Both shells use this list. With `?page=empty` the rows are replaced by the empty state, while
 * the header, "Load more" and the footer remain, which shows how an empty view fits between them.
 * Apart from that, the content doesn't depend on the address, and the filters and tools only show
 * their looks. The first row is selected by its index, not by anything that was clicked.
 */
function MessageList() {
  // Only exchanges the footer. No rows are ticked, and "3 selected" is fixed text. Combined with
  // `page=empty`, it shows the bulk actions below an empty list.
  const bulk = parameters.has('bulk')
  return (
    <section className="inbox-pane" aria-label="Message list">
      <header className="list-header">
        <h1>Inbox</h1>
        <span className="unread-count">12 unread</span>
        <div className="list-filters">
          {/* biome-ignore lint/a11y/useSemanticElements: buttons, not form fields */}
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
        <LoadMore busy={false} count={ROWS.length} onLoad={nothing}>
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
 * One message, written out as markup. It takes no props, so it doesn't follow the list: it is the
 * message of the first row in `ROWS`, and it also stays open on the page `empty`. "Previous
 * message" is disabled because the position is 1 of 10. The toolbar, the scrolling part and the
 * footer are siblings, so that the first and the last can stay in place while the message scrolls
 * between them.
 */
function Reader() {
  // Two small tables in this markup depend on their form. For attachments, index 0 means the
  // document with 348 KB and any other index the image with 2.1 MB, so a third name would also be
  // shown as an image. For the footer, each entry is an icon, a name and a class, where an empty
  // class becomes undefined and leaves out the attribute. The entries are inferred as arrays of
  // strings, hence the assertion on the icon.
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

/**
 * The same parts are placed differently depending on `narrow`. A wide window has a title bar with
 * brand and search, and its navigation is always there. A narrow one has no title bar: the brand
 * moves into the navigation, which exists only with `?drawer`, while sections, search and
 * "Compose" appear above the list. When a part is moved, both branches have to be checked, or it
 * may appear twice or not at all.
 */
function Workbench() {
  // Also counts on wide windows. The navigation is rendered there anyway, but the class `nav-open`
  // and the overlay are added as well.
  const open = parameters.has('drawer')
  // Parts that don't apply leave additional spaces in the class name, which browsers ignore. A
  // wide window without the drawer gets `workbench-shell` and `has-titlebar`, a narrow one with it
  // `workbench-shell` and `nav-open`.
  return (
    <div className={`workbench-shell ${narrow ? '' : 'has-titlebar'} ${open ? 'nav-open' : ''}`} data-program="mail">
      {!narrow && (
        <header className="wb-titlebar">
          <Brand />
          <div className="wb-titlebar-search">
            <SearchBox />
          </div>
          <div className="wb-titlebar-tools">
            <IconButton name="bell" label="Notifications" className="has-sharing-updates" />
          </div>
        </header>
      )}
      {(!narrow || open) && (
        <aside id="workspace-navigation" className="wb-nav" aria-label="Mailbox navigation">
          {narrow && (
            <div className="wb-brand-row">
              <Brand />
              <IconButton name="x" label="Close navigation" className="wb-close-nav" />
            </div>
          )}
          <Sections />
          <div className="wb-action-slot">
            <Compose />
          </div>
          <div className="wb-nav-scroll">
            <Navigation />
          </div>
          <div className="wb-account">
            <button type="button" className="wb-account-control">
              <span className="account-action-label">Manage account:</span>
              <Avatar name="Elin Vale" className="self" />
              <strong>Elin Vale</strong>
              <small>elin@vale.example</small>
            </button>
            <IconButton name="settings-2" label="Settings" className="wb-settings" />
          </div>
        </aside>
      )}
      {open && <button type="button" className="wb-nav-overlay" aria-label="Dismiss navigation" />}
      <div className="workbench-main">
        {narrow && (
          <div className="wb-mobile-apps">
            <Sections />
          </div>
        )}
        <header className="wb-page-header">
          <IconButton name="panel-left" label="Show mailbox navigation" className="wb-open-nav" />
          <h1>Inbox</h1>
          <div className="wb-header-tools">{narrow && <SearchBox />}</div>
          <div className="wb-header-action">{narrow && <Compose />}</div>
        </header>
        <div className="wb-content">
          <div className="mail-workspace">
            <MessageList />
            <Reader />
          </div>
        </div>
      </div>
    </div>
  )
}

/**
 * Another shell around the same `Navigation`, `MessageList` and `Reader`, so a change to one of
 * these has to be looked at here and in `Workbench`. It ignores `narrow` and `drawer`: the markup
 * is the same for every width, and adapting it is left to the style sheets. In the theme bar,
 * index 0 is always the pressed button, whatever `look` says, and clicking another one changes
 * nothing.
 */
function ClassicFrame() {
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: buttons, not form fields */}
      <div className="studybar" role="group" aria-label="Choose theme">
        <span>TAVRO / THEMES</span>
        {['Fernhold Night', 'Tavro Depth', 'Glass + Depth'].map((title, index) => (
          <button key={title} type="button" className={index ? undefined : 'active'} aria-pressed={!index}>
            <small>{index + 1}</small>
            {title}
          </button>
        ))}
        <IconButton name="settings-2" label="Settings" className="wb-settings" />
        <span>Sample mail</span>
      </div>
      <div className="app">
        <aside className="sidebar" aria-label="Mailbox navigation">
          <header>
            <BrandLockup />
            <IconButton name="panel-left-close" label="Collapse folders" />
          </header>
          <button type="button" className="account-control">
            <Avatar name="Elin Vale" />
            <strong>Elin Vale</strong>
            <small>elin@vale.example</small>
          </button>
          <Compose />
          <div className="navscroll">
            <Navigation />
          </div>
          <nav className="appnav" aria-label="Applications">
            {SECTIONS.map(([id, icon, name]) => (
              <button key={id} type="button" aria-label={name} className={id === 'mail' ? 'selected' : undefined}>
                <Icon name={icon} />
              </button>
            ))}
            <button type="button" aria-label="Settings">
              <Icon name="settings-2" />
            </button>
          </nav>
        </aside>
        <main className="workspace">
          <header className="topbar">
            <IconButton name="panel-left" label="Show folders" className="mobile-menu" />
            <div className="breadcrumb">
              <span>Personal</span>
              <Icon name="chevron-right" />
              <strong>Inbox</strong>
            </div>
            <SearchBox />
            <div className="top-actions">
              <Compose />
            </div>
          </header>
          <div className="mail-workspace">
            <MessageList />
            <Reader />
          </div>
        </main>
      </div>
    </>
  )
}

/**
 * The background is an element of its own beside the dialog. The form must not be submitted: the
 * browser would load this address again with the form's fields as its query. As the fields have no
 * names, that query would be empty, and the page would return to the mail view in its default
 * look. The inputs aren't connected to any state, so what is typed stays in the browser's fields.
 */
function SignIn() {
  return (
    <>
      <div className="signin-ground" aria-hidden />
      <dialog
        ref={(dialog) => {
          // `showModal` is called instead of setting `open`, because only then is the dialog in
          // the top layer, with a backdrop and the rest of the page inert. React passes null when
          // the element is removed, hence the first check.
          if (dialog && !dialog.open) dialog.showModal()
        }}
        className="connection-dialog scroller signin-page"
      >
        <header>
          <BrandLockup />
          <h1>Connect your mailbox</h1>
        </header>
        <form onSubmit={(event) => event.preventDefault()}>
          <p className="signin-intro">Sign in with your mail account.</p>
          <label className="field">
            <span>Mail server</span>
            <select>
              <option>Corvane Mail</option>
            </select>
          </label>
          <label className="field">
            <span>Email or username</span>
            <input type="text" />
          </label>
          <label className="field">
            <span>Password</span>
            <input type="password" />
          </label>
          <label className="check-field">
            <input type="checkbox" defaultChecked />
            Keep me signed in for 30 days
          </label>
          <button type="submit">Connect mailbox</button>
          <span className="signin-or">or</span>
          <button type="button">Sign in with your browser</button>
        </form>
        <footer>
          <img src="./brand/corvane-works-white.png" width="32" height="20" alt="" />
          Made by Corvane Works
        </footer>
      </dialog>
    </>
  )
}

/**
 * Shows one opened section next to the list of all. Only the density and the tag switch react,
 * because they have state. Sections, styles and layouts are plain buttons whose pressed state is
 * calculated during rendering. For the styles, it comes from the attribute on the body, so
 * `?look=vector` presses the button of that name if `WORKSPACE_STYLES` contains it. The start of
 * the script has to set that attribute before it renders.
 */
function SettingsPage() {
  // Independent of `?density`, which is set on the body. Choosing "Roomy" moves the marked
  // segment, but the page keeps its spacing.
  const [density, setDensity] = useState('cozy')
  const [tags, setTags] = useState(true)
  return (
    <dialog
      ref={(dialog) => {
        // This function is a new one in every render, so React calls it again whenever the density
        // or the switch changes: first the old one with null, then the new one with the dialog.
        // The check for `open` keeps it from being shown a second time.
        if (dialog && !dialog.open) dialog.showModal()
      }}
      className="tavro-settings"
    >
      <div className="settings-shell drilled">
        <nav className="settings-rail" aria-label="Settings sections">
          <header>
            <h2 id="settings-title">Settings</h2>
            <IconButton name="x" label="Close settings" className="settings-close settings-close-rail" />
          </header>
          <div className="settings-search">
            <Icon name="search" />
            <input type="search" placeholder="Find a setting" aria-label="Find a setting" />
          </div>
          <div className="settings-sections">
            {[
              ['circle-user', 'Account', 'Elin Vale'],
              ['palette', 'Appearance', 'Lucent, cozy'],
              ['book-open', 'Reading', 'Mark read after 2 s'],
              ['pen-line', 'Writing', 'Undo send 10 s'],
              ['shield', 'Privacy', 'Remote images, allowed domains'],
              ['bell', 'Notifications', 'Alerts and sounds'],
            ].map(([icon, label, summary]) => (
              <button key={label} type="button" aria-current={label === 'Appearance'}>
                <span className="settings-section-icon">
                  <Icon name={icon!} />
                </span>
                <span className="settings-section-text">
                  <strong>{label}</strong>
                  <small>{summary}</small>
                </span>
                <Icon name="chevron-right" />
              </button>
            ))}
          </div>
        </nav>
        <section className="settings-panel" aria-labelledby="settings-panel-title">
          <header>
            <IconButton name="arrow-left" label="All settings" className="settings-back" />
            <span className="settings-head-icon">
              <Icon name="palette" />
            </span>
            <h2 id="settings-panel-title">Appearance</h2>
            <IconButton name="x" label="Close settings" className="settings-close" />
          </header>
          <SettingsBlock title="Workspace style" scope="device">
            <div className="settings-styles">
              {WORKSPACE_STYLES.map((look) => (
                <button key={look} type="button" aria-pressed={look === document.body.dataset.concept}>
                  <span className={`settings-swatch swatch-${look}`}>
                    <i />
                  </span>
                  {look}
                </button>
              ))}
            </div>
          </SettingsBlock>
          <SettingsBlock title="Reading layout" scope="device">
            <div className="settings-layouts">
              {['side', 'below', 'list'].map((layout) => (
                <button key={layout} type="button" aria-pressed={layout === 'side'}>
                  <span className={`settings-glyph glyph-${layout}`}>
                    <i />
                    <i />
                  </span>
                  {layout}
                </button>
              ))}
            </div>
          </SettingsBlock>
          <SettingsBlock title="Message list" scope="server">
            <SettingsSwitchRow
              label="Show tags in message list"
              note="Display colored tags at the edge of each row"
              checked={tags}
              onChange={setTags}
            />
            <SettingsRow label="Density" note="Also in the list header">
              <SegmentedControl
                label="Density"
                value={density}
                onChange={(value) => setDensity(value)}
                options={[
                  { value: 'compact', label: 'Compact' },
                  { value: 'cozy', label: 'Cozy' },
                  { value: 'roomy', label: 'Roomy' },
                ]}
              />
            </SettingsRow>
            <SettingsSelectRow
              label="Mark as read"
              note="Leaving before the delay keeps it unread."
              value="2"
              options={[{ value: '2', label: 'After 2 seconds' }]}
              onChange={nothing}
            />
          </SettingsBlock>
        </section>
      </div>
    </dialog>
  )
}

/**
 * Collects the looks of single controls: buttons in their variants, busy and disabled, then
 * messages, progress and the empty state. The icons come from the keys of `ICONS_BY_NAME`, so a
 * new icon appears without a change here. The layout is written inline because it belongs to this
 * page alone. The toast is always visible, as no timer hides it.
 */
function Controls() {
  // Holds the button that the menu belongs to, and null while the menu is closed, so no second
  // flag can contradict it. Clicking "Menu" while it is open sets null again.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  // The parameter only gives the initial state. With `?page=controls&dialog` the dialog is open
  // after loading. Once it is closed, "Rename folder" opens it again, and the address stays the
  // same.
  const [dialog, setDialog] = useState(parameters.has('dialog'))
  return (
    <main
      className="scroller"
      style={{ display: 'grid', gap: 24, height: '100dvh', padding: 32, alignContent: 'start' }}
    >
      <p style={{ display: 'flex', flexWrap: 'wrap', gap: 8 }}>
        <button type="button">Cancel</button>
        <button type="button" className="primary" onClick={() => setDialog(true)}>
          Rename folder
        </button>
        <button type="button" className="danger">
          Delete folder
        </button>
        <button type="button" className="quiet">
          Use an existing label
        </button>
        <button type="button" className="primary" aria-busy>
          Saving…
        </button>
        <button type="button" disabled>
          Not now
        </button>
        <button type="button" onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}>
          Menu
        </button>
      </p>
      <Alert onRetry={() => {}}>More mail could not load.</Alert>
      <StatusLine busy>Loading mail…</StatusLine>
      <ProgressLine status="Uploading film.mp4…" progress={{ done: 3, total: 8 }} label="Upload" detail="File 1 of 2">
        <button type="button" className="quiet">
          Cancel upload
        </button>
      </ProgressLine>
      <EmptyState icon="mail-open" title="Nothing is open">
        <p>Choose a message to read it here.</p>
      </EmptyState>
      <div className="toast visible" role="status" style={{ left: '50%', bottom: 24 }}>
        <span>Moved to Archive.</span>
        <button type="button">Undo</button>
      </div>
      <p style={{ display: 'flex', flexWrap: 'wrap', gap: 12 }}>
        {Object.keys(ICONS_BY_NAME).map((name) => (
          <Icon key={name} name={name} />
        ))}
      </p>
      {anchor && (
        <PopoverMenu anchor={anchor} onClose={() => setAnchor(null)}>
          <button type="button">
            <Icon name="reply" />
            Reply
          </button>
          <button type="button">
            <Icon name="forward" />
            Forward
          </button>
          <button type="button" data-tone="danger">
            <Icon name="trash-2" />
            Move to Trash
          </button>
        </PopoverMenu>
      )}
      {dialog && <GalleryDialog onClose={() => setDialog(false)} />}
    </main>
  )
}

/**
 * The keys are the values of `page` in the address. The table holds components instead of
 * elements, so only the chosen one is rendered, and the modal dialogs of the others don't open.
 * `mail` and `empty` share `Workbench`, and `MessageList` reads the parameter again to tell them
 * apart. `classic` is also compared by name below, so renaming it takes a change in both places.
 */
const PAGES: Record<string, () => ReactNode> = {
  mail: Workbench,
  empty: Workbench,
  classic: ClassicFrame,
  'sign-in': SignIn,
  settings: SettingsPage,
  controls: Controls,
}

/**
 * The name is passed on without a check against `WORKSPACE_STYLES`. An unknown one ends up in the
 * attribute all the same, and then no rule for a known style matches it.
 */
const look = parameters.get('look') ?? 'lucent'
// Sets exactly one of the two attributes: a theme for the classic page, a concept for all others.
// This has to happen before rendering, because `SettingsPage` reads the concept while it renders,
// and nothing would render it again after a later change.
if (parameters.get('page') === 'classic') document.body.dataset.theme = look
else document.body.dataset.concept = look
// Falls back to the value with which the density control in `SettingsPage` starts, so both agree
// when the address names none.
document.body.dataset.density = parameters.get('density') ?? 'cozy'
// Replaces all classes of the body, including those from the HTML, and clears them without the
// parameter. Several can be given at once: `?body=one+two` sets two classes, since a plus sign in
// a query is read as a space.
document.body.className = parameters.get('body') ?? ''
/**
 * There are two fallbacks: without `page` the name is "mail", and a name that isn't in the table,
 * such as "inbox", leads to `Workbench` as well. The variable needs its capital letter, because
 * JSX takes a lowercase name for an HTML element.
 */
const Page = PAGES[parameters.get('page') ?? 'mail'] ?? Workbench
// Has to come last. Components above use constants that are declared further down than they are,
// such as `TAGS` and `ROWS`, and these have their values only after the whole module has run. The
// page must contain an element with the id "root": the assertion only satisfies the compiler, and
// `createRoot` throws on null.
createRoot(document.getElementById('root')!).render(<Page />)
