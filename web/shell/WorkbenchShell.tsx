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
import { sectionDetails } from './workspaces.ts'
import './workbench-shell.css'

interface WorkbenchShellProps {
  /** The sections. */
  children: ReactNode
  onAccount?: () => void
  onSearch?: () => void
  /** Whether a clicked notification is waiting to be shown. */
  hasPendingNotification: boolean
}

const BACKGROUND_CLASSES = [
  'workbench-shell',
  CLASS.workbenchMain,
  CLASS.workbenchContent,
  CLASS.mailWorkspace,
  CLASS.mailList,
  CLASS.listFooter,
  CLASS.dayLabel,
]

/** The page layout with title bar, navigation and content. In narrow windows, the navigation is a drawer. */
export function WorkbenchShell({ children, onAccount, onSearch, hasPendingNotification }: WorkbenchShellProps) {
  const section = useSection()
  const isNarrow = useNarrow()
  const { open, show, close, closeButton, openButton } = useDrawer(isNarrow, section, hasPendingNotification)
  const { slots, slotRefs } = useSlots(isNarrow, close)
  useScrollToTop(slots.navigation, section, open || !isNarrow)
  const backgroundHandlers = useBackgroundClick(BACKGROUND_CLASSES)
  const navigation = useRef<HTMLElement>(null)
  const sectionName = section === 'mail' ? 'mailbox' : section
  const isMail = section === 'mail'

  const onKeyDown = (event: KeyboardEvent) => {
    if (!open || event.defaultPrevented || document.querySelector('dialog[open]')) return
    const hasMovedFocus = event.key === 'Tab' && cycleFocus(navigation.current!, event.shiftKey)
    if (event.key === 'Escape') close()
    // Prevents the page's keyboard shortcuts from handling the same key.
    if (hasMovedFocus || event.key === 'Escape') event.preventDefault()
  }
  const onActionClick = ({ target }: MouseEvent) => {
    if (target instanceof Element && target.closest('button:enabled')) close()
  }

  return (
    <ShellSlotsContext value={slots}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: handles keys and clicks that bubble up from the content */}
      <div
        className={['workbench-shell', open && 'nav-open', !isNarrow && 'has-titlebar'].filter(Boolean).join(' ')}
        data-program={section}
        onKeyDown={onKeyDown}
        {...backgroundHandlers}
      >
        {!isNarrow && (
          <header className="wb-titlebar">
            <Brand />
            <div className="wb-titlebar-search" ref={slotRefs.search}>
              {isMail && <GlobalSearch onOptions={onSearch} />}
            </div>
            <div className="wb-titlebar-tools">
              <NotificationsButton />
            </div>
          </header>
        )}
        {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: aria-modal is only set together with the dialog role */}
        <aside
          ref={navigation}
          id={WORKSPACE_NAVIGATION_ID}
          className="wb-nav"
          hidden={isNarrow && !open}
          role={open ? 'dialog' : undefined}
          aria-modal={open || undefined}
          aria-label={`${sectionName[0]!.toUpperCase()}${sectionName.slice(1)} navigation`}
        >
          {isNarrow && (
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
          {/* biome-ignore lint/a11y/noStaticElementInteractions: handles clicks on the buttons inside */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: pressing a key on a button triggers a click */}
          <div ref={slotRefs.action} className={CLASS.workbenchActionSlot} onClick={onActionClick}>
            {isMail && <ComposeButton placement="sidebar" className={CLASS.workbenchPrimary} />}
          </div>
          <div ref={slotRefs.navigation} className="wb-nav-scroll" />
          <AccountFooter onAccount={onAccount} />
        </aside>
        {open && <button type="button" className="wb-nav-overlay" aria-label="Dismiss navigation" onClick={close} />}
        <main className={CLASS.workbenchMain} inert={open}>
          {isNarrow && (
            <div className="wb-mobile-apps">
              <WorkspaceSwitcher />
            </div>
          )}
          <header className="wb-page-header">
            <IconButton
              ref={openButton}
              name="panel-left"
              label={`Show ${sectionName} navigation`}
              className={CLASS.openNavigation}
              onClick={show}
            />
            <h1>{sectionDetails(section).title ?? <MailTitle />}</h1>
            <div ref={slotRefs.tools} className="wb-header-tools">
              {isNarrow && isMail && <GlobalSearch onOptions={onSearch} />}
            </div>
            <div ref={slotRefs.headerAction} className={CLASS.workbenchHeaderAction} hidden={!isNarrow}>
              {isMail && <ComposeButton placement="header" className={CLASS.workbenchPrimary} />}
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

/**
 * Controls the navigation drawer. Opening it moves the focus into it, and closing it returns the focus to the button
 * that opened it.
 */
function useDrawer(isNarrow: boolean, section: string, hasPendingNotification: boolean) {
  const [isOpen, setOpen] = useState(false)
  const closeButton = useRef<HTMLButtonElement>(null)
  const openButton = useRef<HTMLButtonElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: closes when the section or the window width changes, or when a notification was clicked
  useEffect(() => setOpen(false), [isNarrow, section, hasPendingNotification])
  useLayoutEffect(() => {
    if (!isOpen) return
    closeButton.current?.focus()
    // Runs before a dialog that a button of the drawer opens, which returns the focus there when it closes.
    return () => openButton.current?.focus({ preventScroll: true })
  }, [isOpen])

  const show = useCallback(() => setOpen(true), [])
  const close = useCallback(() => setOpen(false), [])
  useCloseLayerOnBack(isOpen && isNarrow, close)
  return { open: isOpen && isNarrow, show, close, closeButton, openButton }
}

/** Starts at the top after a change of the section. All sections share the element, so the Inbox could be hidden. */
function useScrollToTop(element: Element | null, section: string, isVisible: boolean): void {
  const shownSection = useRef(section)
  useLayoutEffect(() => {
    // Elements that are hidden can't be scrolled.
    if (!element || !isVisible || shownSection.current === section) return
    shownSection.current = section
    element.scrollTop = 0
  }, [element, section, isVisible])
}

/**
 * Returns the elements that the current section renders its controls into. They are state, because they exist only
 * after the first render.
 */
function useSlots(isNarrow: boolean, closeNavigation: () => void) {
  const [navigation, setNavigation] = useState<Element | null>(null)
  const [search, setSearch] = useState<Element | null>(null)
  const [headerTools, setHeaderTools] = useState<Element | null>(null)
  const [action, setAction] = useState<Element | null>(null)
  const [headerAction, setHeaderAction] = useState<Element | null>(null)
  const tools = isNarrow ? headerTools : search
  const slots = useMemo<ShellSlots>(
    () => ({ navigation, tools, actions: [action, headerAction], closeNavigation }),
    [navigation, tools, action, headerAction, closeNavigation],
  )
  const slotRefs = {
    // While the workspace is hidden until the user signs in again, this is null. The dialogs opened there must remain.
    navigation: (element: Element | null) => {
      if (element) setNavigation(element)
    },
    search: setSearch,
    tools: setHeaderTools,
    action: setAction,
    headerAction: setHeaderAction,
  }
  return { slots, slotRefs }
}
