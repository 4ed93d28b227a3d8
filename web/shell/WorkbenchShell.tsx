import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { MailTitle } from '../mail/MailTitle.tsx'
import { GlobalSearch } from '../mail/search/GlobalSearch.tsx'
import { useBackgroundClick } from '../mail/use-background-click.ts'
import { CLASS, WORKSPACE_NAVIGATION_ID } from '../ui/class-names.ts'
import { IconButton } from '../ui/IconButton.tsx'
import { type ShellSlots, ShellSlotsContext } from '../ui/ShellSlot.tsx'
import { useCloseLayerOnBack } from '../ui/use-close-on-back.ts'
import { useSection } from '../workspace/use-workspace.ts'
import { AccountFooter } from './AccountFooter.tsx'
import { ComposeButton } from './ComposeButton.tsx'
import { cycleFocus } from './cycle-focus.ts'
import { NotificationsButton } from './NotificationsButton.tsx'
import { useNarrow } from './use-narrow.ts'
import { WorkspaceSwitcher } from './WorkspaceSwitcher.tsx'
import { workspaceOf } from './workspaces.ts'
import './workbench-shell.css'

interface WorkbenchShellProps {
  /** The workspaces. */
  children: ReactNode
  onAccount?: () => void
  onSearch?: () => void
  /** A clicked notification is about to be shown. */
  noticeWaits: boolean
}

const GROUND = [
  'workbench-shell',
  CLASS.workbenchMain,
  CLASS.workbenchContent,
  CLASS.mailWorkspace,
  CLASS.mailList,
  CLASS.listFooter,
  CLASS.dayLabel,
]

/** The frame of the page: title bar, navigation and content. In a narrow window the navigation is a drawer. */
export function WorkbenchShell({ children, onAccount, onSearch, noticeWaits }: WorkbenchShellProps) {
  const section = useSection()
  const narrow = useNarrow()
  const { open, show, close, closeButton, openButton } = useDrawer(narrow, section, noticeWaits)
  const { slots, places } = useSlots(narrow, close)
  const click = useBackgroundClick(GROUND)
  const navigation = useRef<HTMLElement>(null)
  const place = section === 'mail' ? 'mailbox' : section
  const inMail = section === 'mail'

  const keyDown = (event: KeyboardEvent) => {
    if (!open || event.defaultPrevented || document.querySelector('dialog[open]')) return
    const used = event.key === 'Tab' && cycleFocus(navigation.current!, event.shiftKey)
    if (event.key === 'Escape') close()
    // The shortcuts of the page must not act on the same key.
    if (used || event.key === 'Escape') event.preventDefault()
  }
  const actionClick = ({ target }: MouseEvent) => {
    if (target instanceof Element && target.closest('button:enabled')) close()
  }

  return (
    <ShellSlotsContext value={slots}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keys and clicks of what lies inside arrive here */}
      <div
        className={['workbench-shell', open && 'nav-open', !narrow && 'has-titlebar'].filter(Boolean).join(' ')}
        data-program={section}
        onKeyDown={keyDown}
        onClick={click}
      >
        {!narrow && (
          <header className="wb-titlebar">
            <Brand />
            <div className="wb-titlebar-search" ref={places.search}>
              {inMail && <GlobalSearch onOptions={onSearch} />}
            </div>
            <div className="wb-titlebar-tools">
              <NotificationsButton />
            </div>
          </header>
        )}
        {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: it is a dialog whenever it is modal */}
        <aside
          ref={navigation}
          id={WORKSPACE_NAVIGATION_ID}
          className="wb-nav"
          hidden={narrow && !open}
          role={open ? 'dialog' : undefined}
          aria-modal={open || undefined}
          aria-label={`${place[0]!.toUpperCase()}${place.slice(1)} navigation`}
        >
          {narrow && (
            <div className="wb-brand-row">
              <Brand />
              <IconButton
                ref={closeButton}
                name="x"
                label="Close navigation"
                className={CLASS.closeNavigation}
                onClick={close}
              />
            </div>
          )}
          <WorkspaceSwitcher />
          {/* biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside are what is pressed */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: a key on a button clicks it */}
          <div ref={places.action} className={CLASS.workbenchActionSlot} onClick={actionClick}>
            {inMail && <ComposeButton placement="sidebar" className={CLASS.workbenchPrimary} />}
          </div>
          <div ref={places.navigation} className="wb-nav-scroll" />
          <AccountFooter onAccount={onAccount} />
        </aside>
        {open && <button type="button" className="wb-nav-overlay" aria-label="Dismiss navigation" onClick={close} />}
        <main className={CLASS.workbenchMain} inert={open}>
          {narrow && (
            <div className="wb-mobile-apps">
              <WorkspaceSwitcher />
            </div>
          )}
          <header className="wb-page-header">
            <IconButton
              ref={openButton}
              name="panel-left"
              label={`Show ${place} navigation`}
              className={CLASS.openNavigation}
              onClick={show}
            />
            <h1>{workspaceOf(section).title ?? <MailTitle />}</h1>
            <div ref={places.tools} className="wb-header-tools">
              {narrow && inMail && <GlobalSearch onOptions={onSearch} />}
            </div>
            <div ref={places.headerAction} className={CLASS.workbenchHeaderAction} hidden={!narrow}>
              {inMail && <ComposeButton placement="header" className={CLASS.workbenchPrimary} />}
            </div>
          </header>
          <div className={CLASS.workbenchContent}>{children}</div>
        </main>
      </div>
    </ShellSlotsContext>
  )
}

function Brand() {
  return (
    <div role="img" aria-label="Tavro by Corvane Works" className="wb-brand">
      <strong>Tavro</strong>
      <img src="./brand/tavro-mark.svg" alt="" />
      <small>by Corvane Works</small>
    </div>
  )
}

/** The navigation as a drawer: it takes the focus when it opens and gives it back to the button that opened it. */
function useDrawer(narrow: boolean, section: string, noticeWaits: boolean) {
  const [open, setOpen] = useState(false)
  const closeButton = useRef<HTMLButtonElement>(null)
  const openButton = useRef<HTMLButtonElement>(null)
  const wasOpen = useRef(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another section, a wide window or a clicked notification closes it
  useEffect(() => setOpen(false), [narrow, section, noticeWaits])
  useLayoutEffect(() => {
    if (open) closeButton.current?.focus()
    else if (wasOpen.current) openButton.current?.focus({ preventScroll: true })
    wasOpen.current = open
  }, [open])

  const show = useCallback(() => setOpen(true), [])
  const close = useCallback(() => setOpen(false), [])
  useCloseLayerOnBack(open && narrow, close)
  return { open: open && narrow, show, close, closeButton, openButton }
}

/** The places that the workspace inside fills, as elements: they are known only once they are in the page. */
function useSlots(narrow: boolean, closeNavigation: () => void) {
  const [navigation, setNavigation] = useState<Element | null>(null)
  const [search, setSearch] = useState<Element | null>(null)
  const [headerTools, setHeaderTools] = useState<Element | null>(null)
  const [action, setAction] = useState<Element | null>(null)
  const [headerAction, setHeaderAction] = useState<Element | null>(null)
  const tools = narrow ? headerTools : search
  const slots = useMemo<ShellSlots>(
    () => ({ navigation, tools, actions: [action, headerAction], closeNavigation }),
    [navigation, tools, action, headerAction, closeNavigation],
  )
  const places = {
    navigation: setNavigation,
    search: setSearch,
    tools: setHeaderTools,
    action: setAction,
    headerAction: setHeaderAction,
  }
  return { slots, places }
}
