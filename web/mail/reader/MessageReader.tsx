/*
 * Lays out the reading pane: toolbar, conversation, the opened message or a placeholder, footer,
 * menu and dialogs. The mail state says which message is selected and whether its content has
 * arrived; `selectedMessage` can therefore exist before `message` does. Which parts of the pane
 * are open is kept in one PaneState per account and selected message, and is passed down with
 * callbacks that change it. The toolbar, footer and menus share one `organize` function, which
 * acts on the checked rows if there are any and otherwise on the opened message.
 */
import { type RefObject, useRef, useState } from 'react'
import { loadMessageNormalizer } from '../../api/load-message-normalizer.ts'
import { Alert } from '../../ui/Alert.tsx'
import { CLASS } from '../../ui/class-names.ts'
import { addToContextMenu } from '../../ui/context-menu.ts'
import { EmptyState } from '../../ui/EmptyState.tsx'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { useScopedState } from '../../ui/use-scoped-state.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { currentScope } from '../../workspace/account.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import { addSender, eventFrom, type OrganizeMode, readerContextMenu } from '../actions.ts'
import { MoveLabelDialog } from '../dialogs.ts'
import { useMail, useMailReader } from '../use-mail.ts'
import { useOrganizeChecked } from '../use-organize-checked.tsx'
import { ConversationPanel } from './ConversationPanel.tsx'
import type { HeaderState } from './MessageHeader.tsx'
import { ReaderFooter } from './ReaderFooter.tsx'
import { ReaderToolbar } from './ReaderToolbar.tsx'
import { ReaderEmptyState } from './sky/ReaderSkyPanel.tsx'
import { UnshownMessage } from './UnshownMessage.tsx'
import './message-reader.css'

const ReaderMenu = lazyComponent(() => import('./ReaderMenu.tsx').then((module) => module.ReaderMenu), 'Opening...', {
  preloadFirst: true,
})

/**
 * Waits for both the component and the normalizer, so that no message is rendered before the
 * normalizer has been loaded. Only the component is taken from the result.
 */
const OpenMessage = lazyComponent(
  () => Promise.all([import('./OpenMessage.tsx'), loadMessageNormalizer()]).then(([part]) => part.OpenMessage),
  'Opening message…',
  { preloadFirst: true },
)

interface PaneState {
  header: HeaderState
  /** The button that has opened the menu, or null if it is closed. */
  menu: HTMLElement | null
  /** The open dialog that moves or labels the message. */
  organizing: OrganizeMode | null
}

const RENDER_ERROR = 'Part of this message could not be displayed.'
// Each time a draft is saved, another message replaces it.
const DRAFT_GONE =
  'This draft was changed, sent or deleted on another device. If it is still in the list, open it there to continue.'

/**
 * Shared as the initial value for each message, so it must not be mutated. The setters below copy
 * the state instead.
 */
const CLOSED: PaneState = { header: { addresses: false, checks: false }, menu: null, organizing: null }

/** The right-hand pane of the mail section. */
export function MessageReader() {
  const message = useMail((mail) => mail.message)
  const selectedMessage = useMail((mail) => mail.selectedMessage)
  const isGone = useMail((mail) => mail.messageGone)
  const loading = useMail((mail) => mail.detailLoading)
  const account = useMail((mail) => `${mail.mailAccountId}:${mail.imageScope}`)
  const scroller = useMail((mail) => mail.readerScroll)
  const checked = useMail((mail) => mail.checkedRows.length > 0)
  // Tied to the account and the selected message, so that a menu or dialog opened for one message
  // does not act on the next one.
  const [{ header, menu, organizing }, setPane] = useScopedState(account, selectedMessage?.id, CLOSED)
  const [organizingChecked, organizeChecked] = useOrganizeChecked()
  // State instead of a ref: when the toolbar hands over its element, the pane has to render again
  // to pass it to OpenMessage as `toolsSlot`.
  const [tools, setTools] = useState<HTMLElement | null>(null)
  const getMail = useMailReader()
  const { commands } = useWorkspace()
  const detailsToggle = useRef<HTMLButtonElement>(null)
  useReaderScrollMemory(scroller)

  // These three setters start from the latest pane state and replace one field, so several of them
  // can run in the same event, such as closing the menu and showing the sender details, without
  // undoing each other.
  const showHeader = (next: HeaderState) => setPane((pane) => ({ ...pane, header: next }))
  const showMenu = (anchor: HTMLElement | null) => setPane((pane) => ({ ...pane, menu: anchor }))
  const organizeOpened = (mode: OrganizeMode | null) => setPane((pane) => ({ ...pane, organizing: mode }))
  // Checked rows take precedence: with three rows checked, a move from the toolbar, the footer or
  // a menu applies to those three, even while another message is open.
  const organize = checked ? organizeChecked : organizeOpened
  // Opens the addresses and leaves `checks` as it was. The button belongs to the header whether
  // the list is open or not, so it can take the focus before the next render. `preventScroll`
  // keeps the focus from disturbing the jump to the top.
  const showSenderDetails = () => {
    showHeader({ ...header, addresses: true })
    scroller.current?.scrollTo({ top: 0, behavior: 'instant' })
    detailsToggle.current?.focus({ preventScroll: true })
  }

  const contextActions = () => {
    // Reads the mail when the actions are requested, not when the pane was rendered. The
    // `selectedMessage` below therefore hides the outer one on purpose of being current.
    const mail = getMail()
    const { selectedMessage } = mail
    if (!selectedMessage) return []
    const { addContact, addEvent } = commands.state
    // The entries for events and contacts appear only while their commands are registered in the
    // workspace.
    return [
      ...readerContextMenu(mail, organize),
      ...(addEvent ? [eventFrom(selectedMessage, addEvent)] : []),
      ...(addContact ? [addSender(selectedMessage, addContact)] : []),
    ]
  }
  // The inline ref is a new function on each render, so React attaches it again and the context
  // menu gets actions with the current `organize`. The error boundary has the message id as its
  // key, so that a failure in one message does not hide the next one.
  return (
    <section
      ref={(pane) => addToContextMenu(pane!, contextActions)}
      className={CLASS.readerPane}
      aria-label="Reading pane"
    >
      <ReaderToolbar
        tools={setTools}
        menuOpen={menu !== null}
        onMenu={(opener) => showMenu(menu ? null : opener)}
        onOrganize={organize}
      />
      <div ref={scroller as RefObject<HTMLDivElement | null>} className={`${CLASS.readerScroll} scroller`}>
        <ConversationPanel />
        {isGone && (
          <Alert>{message?.isDraft ? DRAFT_GONE : 'This message was moved or deleted on another device.'}</Alert>
        )}
        {message ? (
          <ErrorBoundary
            key={message.id}
            fallback={(tryAgain) => <UnshownMessage id={message.id} reason={RENDER_ERROR} onOpen={tryAgain} />}
          >
            <OpenMessage
              message={message}
              header={header}
              onHeader={showHeader}
              detailsToggle={detailsToggle}
              toolsSlot={tools}
            />
          </ErrorBoundary>
        ) : (
          <NoMessage />
        )}
      </div>
      {/* Stays while the next message is loading, so that the user can click the same button again. */}
      {(selectedMessage || loading) && <ReaderFooter onOrganize={organize} />}
      {message && menu && (
        <ReaderMenu
          message={message}
          anchor={menu}
          onClose={() => showMenu(null)}
          onOrganize={organize}
          onSenderDetails={showSenderDetails}
        />
      )}
      {selectedMessage && organizing && <MoveLabelDialog mode={organizing} onClose={() => organizeOpened(null)} />}
      {organizingChecked}
    </section>
  )
}

function useReaderScrollMemory(scroller: RefObject<HTMLElement | null>): void {
  const scope = currentScope(useSource())
  const selected = useMail((mail) => mail.selected ?? '')
  // The scroll position only makes sense once the content is there. While the list or the message
  // is loading, after an error or while the mail is hidden, the pane has another height or shows a
  // placeholder.
  const ready = useMail(({ isShown, loading, detailLoading, detailError, message }) => {
    return isShown && !loading && !detailLoading && !detailError && message !== undefined
  })
  useScrollMemory(scroller, scope, 'reader-scroll', selected, { ready })
}

/**
 * The order of the checks decides what is shown. A message that cannot be displayed comes first,
 * since its error text becomes the reason there. Any other error wins over the loading state, and
 * the empty state remains when nothing else applies.
 */
function NoMessage() {
  const loading = useMail((mail) => mail.detailLoading)
  const error = useMail((mail) => mail.detailError)
  const unshowable = useMail((mail) => mail.detailUnshowable)
  const selected = useMail((mail) => mail.selected)
  const retry = useMail((mail) => mail.retryDetail)
  if (unshowable && selected) return <UnshownMessage id={selected} reason={error} onOpen={retry} />
  if (error) {
    return (
      <EmptyState icon="mail" title={error} role="alert">
        <button type="button" onClick={retry}>
          Retry message
        </button>
      </EmptyState>
    )
  }
  if (loading) return <EmptyState icon="mail-open" title="Opening message…" role="status" />
  return <ReaderEmptyState />
}
