import { useEffect, useRef } from 'react'
import { useStore } from '../lib/use-store.ts'
import { CLASS } from '../ui/class-names.ts'
import { fetchExpectedParts } from '../ui/LazyPart.tsx'
import { useBackCloses } from '../ui/use-back-closes.ts'
import { useKeptFocus } from '../ui/use-kept-focus.ts'
import { shownScope } from '../workspace/account.ts'
import { useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { TagCatalogDialog } from './dialogs.ts'
import { MessageList } from './list/MessageList.tsx'
import { MessageReader } from './reader/MessageReader.tsx'
import { useRuleTrouble } from './rules/use-rule-trouble.ts'
import type { MailController } from './store/record.ts'
import { useMail } from './use-mail.ts'
import { followMessage, placeBeside, placeInList } from './workspace-focus.ts'
import '../ui/panel.css'
import './mail-workspace.css'

/** The list of messages and the open one. */
export function MailWorkspace() {
  const hidden = useMail((mail) => !mail.isShown)
  const loading = useMail((mail) => mail.loading)
  const busy = useMail((mail) => mail.actionBusy || mail.loadingMore || mail.detailLoading)
  const open = useMail((mail) => mail.mailOpen)
  const composing = useStore(useWorkspace().navigation, (navigation) => navigation.composing)
  const reader = useMail((mail) => mail.readerScroll)
  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!loading) fetchExpectedParts()
  }, [loading])
  useKeptFocus(element, busy, placeBeside)
  useFirstFocus(hidden || loading)
  usePageTitle()
  useRuleTrouble()
  useBackCloses(
    open && !hidden,
    useMail((mail) => mail.closeReader),
  )
  useEffect(() => {
    if (open && reader.current) followMessage(reader.current)
  }, [open, reader])
  // What opened the composer was disabled or has gone by then: the quick reply, the draft that was sent.
  useEffect(() => {
    if (!composing) return
    return () => {
      if (document.activeElement === document.body) placeInList()?.focus({ preventScroll: true })
      if (reader.current) followMessage(reader.current)
    }
  }, [composing, reader])
  return (
    <div ref={element} className={CLASS.mailWorkspace} hidden={hidden}>
      <MessageList />
      <MessageReader />
      <TagEditorHost />
    </div>
  )
}

/** Whoever has just signed in goes on in the list. It looks as if nothing were focused until a key is pressed. */
function useFirstFocus(waiting: boolean): void {
  const done = useRef(false)
  useEffect(() => {
    if (waiting || done.current) return
    done.current = true
    const { activeElement } = document
    if (activeElement === document.body && !document.querySelector('dialog[open]'))
      placeInList()?.focus({ preventScroll: true, focusVisible: false })
  }, [waiting])
}

/** Among other windows the page is known by its folder, and by what is new there. */
function usePageTitle(): void {
  const title = useMail(pageTitle)
  useEffect(() => {
    const { title: before } = document
    document.title = title
    return () => {
      document.title = before
    }
  }, [title])
}

function pageTitle({ isShown, searching, folderName, mailboxes, folder }: MailController): string {
  if (!isShown) return PAGE_NAME
  const unread = mailboxes.find(({ id }) => id === folder)?.unreadEmails
  const place = searching ? 'Search' : unread ? `${folderName} (${unread})` : folderName
  return `${place} · ${PAGE_NAME}`
}
const PAGE_NAME = 'Tavro Mail'

/** Shows the tag dialog while the mail screens ask for it. */
function TagEditorHost() {
  const editor = useMail((mail) => mail.tagEditor)
  const scope = shownScope(useSource())
  if (!editor) return null
  return <TagCatalogDialog key={`${scope} ${editor.messageId ?? 'catalog'}`} messageId={editor.messageId} />
}
