import { useDeferredValue, useEffect, useRef } from 'react'
import { isTouchScreen } from '../lib/touch-screen.ts'
import { useStore } from '../lib/use-store.ts'
import { CLASS } from '../ui/class-names.ts'
import { preloadComponents } from '../ui/LazyComponent.tsx'
import { useCloseOnBack } from '../ui/use-close-on-back.ts'
import { currentScope } from '../workspace/account.ts'
import { useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { TagCatalogDialog } from './dialogs.ts'
import { MessageList } from './list/MessageList.tsx'
import { MessageReader } from './reader/MessageReader.tsx'
import { useRuleWarnings } from './rules/use-rule-warnings.ts'
import type { MailController } from './store/mail-controller.ts'
import { useMail } from './use-mail.ts'
import { followToReader, isFocusLost, listFocusTarget } from './workspace-focus.ts'
import '../ui/panel.css'
import './mail-workspace.css'

/** The mail section: the message list and the open message. */
export function MailSection() {
  const hidden = useMail((mail) => !mail.isShown)
  const loading = useMail((mail) => mail.loading)
  const open = useMail((mail) => mail.mailOpen)
  const searching = useMail((mail) => mail.searching)
  const applySearch = useMail((mail) => mail.applySearch)
  const composing = useStore(useWorkspace().navigation, (navigation) => navigation.isComposing)
  const reader = useMail((mail) => mail.readerScroll)
  // The list appears sooner if the reader is rendered after it.
  const isReaderShown = useDeferredValue(true, open)
  useEffect(() => {
    if (!loading) preloadComponents()
  }, [loading])
  useListFocus(hidden || loading || composing)
  usePageTitle()
  useRuleWarnings()
  useReturnToInbox(hidden)
  useCloseOnBack(searching, () => applySearch('', {}), 'mail')
  useCloseOnBack(
    open,
    useMail((mail) => mail.closeReader),
    'mail',
    useMail((mail) => (mail.readerExpanded || mail.readingLayout === 'list' ? 'everywhere' : 'narrow')),
  )
  useEffect(() => {
    if (open && reader.current) followToReader(reader.current)
  }, [open, reader])
  useEffect(() => {
    if (!composing) return
    return () => {
      if (reader.current) followToReader(reader.current)
    }
  }, [composing, reader])
  return (
    <div className={CLASS.mailWorkspace} hidden={hidden}>
      <MessageList />
      {isReaderShown ? <MessageReader /> : <section className={CLASS.readerPane} />}
      <TagEditorHost />
    </div>
  )
}

/** Makes the Back button return to mail from another section, and to the inbox from another folder. */
function useReturnToInbox(hidden: boolean): void {
  const { navigation } = useWorkspace()
  const folder = useMail((mail) => mail.folder)
  const inbox = useMail((mail) => mail.mailboxes.find(({ role }) => role === 'inbox')?.id)
  const changeFolder = useMail((mail) => mail.changeFolder)
  useCloseOnBack(inbox !== undefined && folder !== inbox, () => inbox !== undefined && changeFolder(inbox), 'mail')
  useCloseOnBack(hidden, () => navigation.show('mail'), 'section')
}

/**
 * Focuses the list when it has loaded and nothing else has the focus: after signing in, when the Back button returns
 * from another section, and when the composer closes and the element that opened it is gone or disabled, like a quick
 * reply or a draft that was saved, sent or deleted.
 */
function useListFocus(waiting: boolean): void {
  const isFirst = useRef(true)
  useEffect(() => {
    if (waiting) return
    // After signing in, the focus becomes visible only when a key is pressed. On phones, the Enter key of a search isn't
    // a sign that somebody uses the keyboard for everything.
    const visibility = isFirst.current || isTouchScreen() ? { focusVisible: false } : {}
    isFirst.current = false
    if (isFocusLost() && !document.querySelector('dialog[open]'))
      listFocusTarget()?.focus({ preventScroll: true, ...visibility })
  }, [waiting])
}

/** Shows the folder and its unread messages in the title of the window. */
function usePageTitle(): void {
  const title = useMail(pageTitle)
  useEffect(() => {
    const { title: oldTitle } = document
    document.title = title
    return () => {
      document.title = oldTitle
    }
  }, [title])
}

function pageTitle({ isShown, searching, folderName, mailboxes, folder }: MailController): string {
  if (!isShown) return PAGE_NAME
  const unread = mailboxes.find(({ id }) => id === folder)?.unreadEmails
  const location = searching ? 'Search' : unread ? `${folderName} (${unread})` : folderName
  return `${location} · ${PAGE_NAME}`
}
const PAGE_NAME = 'Tavro Mail'

/** Shows the tag dialog when a mail screen has opened it. */
function TagEditorHost() {
  const editor = useMail((mail) => mail.tagEditor)
  const scope = currentScope(useSource())
  if (!editor) return null
  return <TagCatalogDialog key={`${scope} ${editor.messageId ?? 'catalog'}`} messageId={editor.messageId} />
}
