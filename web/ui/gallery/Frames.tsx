/*
 * Renders two mail page frames around the same MessageList and Reader panes: one rearranges itself
 * by window width and a URL parameter, the other has a single fixed structure. Both reuse the same
 * compose, search and folder pieces and build their application switcher from one table. Nothing
 * here holds React state or attaches a handler, so selection, counts and expanded flags are
 * constants in the markup.
 */
import { Avatar } from '../Avatar.tsx'
import { BrandLockup } from '../BrandLockup.tsx'
import { Icon } from '../Icon.tsx'
import { IconButton } from '../IconButton.tsx'
import { MessageList, Reader, TAGS } from './MailPanes.tsx'
import { parameters } from './url-parameters.ts'

/**
 * Evaluated once when the module loads, so resizing the window does not switch layouts until a
 * reload. The limit is inclusive: 1000 pixels is narrow, 1001 is wide. It needs a browser global,
 * so importing this module where innerWidth does not exist throws.
 */
const narrow = innerWidth <= 1000

/**
 * Each row is id, icon, visible name, in display order for both frames. The const assertion keeps
 * rows as tuples of literal strings, so a mistyped id in a comparison such as id === 'mail' is a
 * type error.
 */
const SECTIONS = [
  ['mail', 'mail', 'Mail'],
  ['calendar', 'calendar-days', 'Calendar'],
  ['contacts', 'contact-round', 'Contacts'],
  ['files', 'files', 'Files'],
] as const

/**
 * The img role with a label makes assistive technology announce one name instead of the separate
 * texts, and the empty alt keeps the picture silent. The image path is relative to the page's
 * address, not to this module.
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
 * Mail is fixed as the current entry; undefined makes React omit aria-current from the others. In
 * a narrow window with the drawer open, Workbench mounts this twice, so an element id added here
 * would be duplicated.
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
 * The input is uncontrolled: the browser keeps the typed text, and it is lost when the component
 * unmounts. Workbench puts it in the title bar or the page header depending on width, not in both.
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
 * Can appear twice on a page: ClassicFrame puts it in the sidebar and the top bar, and a narrow
 * Workbench with its drawer open does likewise.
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
 * Depth 1 indents by 15 + 12 = 27 pixels, depth 2 by 39; depth 0 sets no inline style, leaving the
 * padding to the stylesheet. The fold button depends on the literal name 'Projects', so renaming
 * that folder drops it. It sits beside the main button because buttons may not nest. The count
 * test compares with zero because React would print a bare 0.
 */
function Folder({ icon, name, count = 0, depth = 0, selected = false }: FolderProps) {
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
 * Rows carry no link to a parent. A child is shown as such only by its depth and by following its
 * parent in the list.
 */
interface FolderProps {
  icon: string
  name: string
  count?: number
  depth?: number
  selected?: boolean
}

/**
 * Tag rows follow the entries of TAGS, each colour reaching the stylesheet through a custom
 * property; the cast is there because React's style type does not accept such names. The storage
 * bar is not computed: 3.4 of 15 is about 23%, so the text and the width must be changed together.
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
 * Wide windows get the title bar with search, and the sidebar is present whatever the parameter
 * says. Narrow ones move search and compose into the page header and show the applications above
 * it; the sidebar is mounted only when open, with its own brand row and close button.
 */
export function Workbench() {
  // Read on each render rather than kept in state, and it also adds the nav-open class and the
  // overlay.
  const open = parameters.has('drawer')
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
 * The first theme is marked active through its index: 0 is falsy, so it gets the class and
 * aria-pressed true, while 1 and 2 get no class and false. The application buttons are mapped here
 * instead of through Sections because they show icons only, which makes aria-label their sole
 * name.
 */
export function ClassicFrame() {
  return (
    <>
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
