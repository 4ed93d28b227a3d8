import { type RefObject, useRef, useState } from 'react'
import { loadWholeMessage } from '../../api/load-whole-message.ts'
import { Alert } from '../../ui/Alert.tsx'
import { CLASS } from '../../ui/class-names.ts'
import { offerActions } from '../../ui/context-menu.ts'
import { EmptyState } from '../../ui/EmptyState.tsx'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { lazyPart } from '../../ui/LazyPart.tsx'
import { useScopedState } from '../../ui/use-scoped-state.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { shownScope } from '../../workspace/account.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import { addSender, eventFrom, type OrganizeMode, readerMenu } from '../actions.ts'
import { MoveLabelDialog } from '../dialogs.ts'
import { useMail, useMailReader } from '../use-mail.ts'
import { useOrganizeTicked } from '../use-organize-ticked.tsx'
import { ConversationPanel } from './ConversationPanel.tsx'
import type { HeaderState } from './MessageHeader.tsx'
import { ReaderFooter } from './ReaderFooter.tsx'
import { ReaderToolbar } from './ReaderToolbar.tsx'
import { ReaderEmptyState } from './sky/ReaderSkyPanel.tsx'
import { UnshownMessage } from './UnshownMessage.tsx'
import './message-reader.css'

const ReaderMenu = lazyPart(() => import('./ReaderMenu.tsx').then((part) => part.ReaderMenu), 'Opening...', {
  soon: true,
})

const OpenMessage = lazyPart(
  () => Promise.all([import('./OpenMessage.tsx'), loadWholeMessage()]).then(([part]) => part.OpenMessage),
  'Opening message…',
  { soon: true },
)

interface PaneState {
  header: HeaderState
  /** The button that the menu hangs from while it is open. */
  menu: HTMLElement | null
  /** The dialog for other folders or labels of the open message. */
  organizing: OrganizeMode | null
}

const UNDRAWN = 'Something in it could not be drawn.'

const CLOSED: PaneState = { header: { addresses: false, checks: false }, menu: null, organizing: null }

/** The right-hand pane of the mail workspace. */
export function MessageReader() {
  const message = useMail((mail) => mail.message)
  const known = useMail((mail) => mail.known)
  const gone = useMail((mail) => mail.messageGone)
  const loading = useMail((mail) => mail.detailLoading)
  const account = useMail((mail) => `${mail.mailAccountId}:${mail.imageScope}`)
  const scroller = useMail((mail) => mail.readerScroll)
  const ticked = useMail((mail) => mail.checkedRows.length > 0)
  const [{ header, menu, organizing }, setPane] = useScopedState(account, known?.id, CLOSED)
  const [organizingTicked, organizeTicked] = useOrganizeTicked()
  const [tools, setTools] = useState<HTMLElement | null>(null)
  const read = useMailReader()
  const { handOvers } = useWorkspace()
  const detailsToggle = useRef<HTMLButtonElement>(null)
  useReaderScrollMemory(scroller)

  const showHeader = (next: HeaderState) => setPane((pane) => ({ ...pane, header: next }))
  const showMenu = (anchor: HTMLElement | null) => setPane((pane) => ({ ...pane, menu: anchor }))
  const organizeOpened = (mode: OrganizeMode | null) => setPane((pane) => ({ ...pane, organizing: mode }))
  const organize = ticked ? organizeTicked : organizeOpened
  const showSenderDetails = () => {
    showHeader({ ...header, addresses: true })
    scroller.current?.scrollTo({ top: 0, behavior: 'instant' })
    detailsToggle.current?.focus({ preventScroll: true })
  }

  const offered = () => {
    const mail = read()
    const { known } = mail
    if (!known) return []
    const { addContact, addEvent } = handOvers.state
    return [
      ...readerMenu(mail, organize),
      ...(addEvent ? [eventFrom(known, addEvent)] : []),
      ...(addContact ? [addSender(known, addContact)] : []),
    ]
  }
  return (
    <section ref={(pane) => offerActions(pane!, offered)} className={CLASS.readerPane} aria-label="Reading pane">
      <ReaderToolbar
        tools={setTools}
        menuOpen={menu !== null}
        onMenu={(opener) => showMenu(menu ? null : opener)}
        onOrganize={organize}
      />
      <div ref={scroller as RefObject<HTMLDivElement | null>} className={`${CLASS.readerScroll} scroller`}>
        <ConversationPanel />
        {gone && <Alert>This message was moved or deleted on another device.</Alert>}
        {message ? (
          <ErrorBoundary
            key={message.id}
            instead={(tryAgain) => <UnshownMessage id={message.id} reason={UNDRAWN} onOpen={tryAgain} />}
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
      {/* It waits for the next message, as does who goes on with the same button. */}
      {(known || loading) && <ReaderFooter onOrganize={organize} />}
      {message && menu && (
        <ReaderMenu
          message={message}
          anchor={menu}
          onClose={() => showMenu(null)}
          onOrganize={organize}
          onSenderDetails={showSenderDetails}
        />
      )}
      {known && organizing && <MoveLabelDialog mode={organizing} onClose={() => organizeOpened(null)} />}
      {organizingTicked}
    </section>
  )
}

function useReaderScrollMemory(scroller: RefObject<HTMLElement | null>): void {
  const scope = shownScope(useSource())
  const selected = useMail((mail) => mail.selected ?? '')
  const ready = useMail(({ isShown, loading, detailLoading, detailError, message }) => {
    return isShown && !loading && !detailLoading && !detailError && message !== undefined
  })
  useScrollMemory(scroller, scope, 'reader-scroll', selected, { ready })
}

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
