/*
 * Builds a mail store on a test clock and wraps it for tests. `openMailStore` starts the workspace
 * and then the store, `openMailbox` connects them to a test server and waits for the first load,
 * and `openWhileLoading` holds back one response to test the time before it arrives.
 */
import { onTestFinished } from 'vitest'
import type { MessageFilter } from '../../../shared/mail/mail.ts'
import type { MailMessage } from '../../api/message.ts'
import type { MailSource } from '../../api/source.ts'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises, TestClock, testEnvironment } from '../../lib/test-clock.ts'
import { Workspace } from '../../workspace/workspace.ts'
import { createMailStore } from './mail-store.ts'

/** Creates a mail store for tests, with a page that isn't visible. */
export function openMailStore(source: MailSource, clock: TestClock) {
  const workspace = new Workspace(source, testEnvironment(clock))
  // There are no rows to focus, and the preferences never report a change.
  const acts = { focusRow: () => {}, forgetCrash: () => {} }
  const page = { ...workspace.environment, ...acts, onPreferences: () => () => {} }
  const store = createMailStore(workspace, page)
  // `start` returns the function that stops it again, which is run when the test ends. So this
  // helper must be called within a test.
  onTestFinished(workspace.start())
  onTestFinished(store.start())
  return { workspace, store }
}

/** Opens the inbox of the server. */
export async function openMailbox(server: TestServer, filter: MessageFilter = 'all') {
  const clock = new TestClock()
  const { workspace, store } = openMailStore(server.source(), clock)
  const { notices } = workspace
  // The first load settles before the filter changes, so the two don't overlap.
  await flushPromises()
  if (filter !== 'all') store.read().setFilter(filter)
  await flushPromises()
  return {
    clock,
    workspace,
    notices,
    undo: () => notices.state.undo?.run(),
    // A function, because `read` returns the current state. A value taken once would go stale
    // after the next change.
    mail: () => store.read(),
    ids: () => store.read().rows.map(({ id }) => id),
    async loadAll() {
      // The limit of 100 pages ends the loop even if `hasMore` never becomes false.
      for (let pages = 0; store.read().hasMore && pages < 100; pages++) await store.read().loadMore()
    },
  }
}

/**
 * A mailbox that lists m9 while the other message of its conversation, m3, isn't loaded yet. Resolve `loaded` to load
 * it.
 */
export async function openWhileLoading(server = new TestServer(4, true)) {
  server.arrive(9, 't3')
  const loaded = Promise.withResolvers<void>()
  // Set before the mailbox opens, so that its first request for conversations already waits.
  server.beforeResponse.conversations = () => loaded.promise
  const opened = await openMailbox(server)
  const idsOf = (matches: (message: MailMessage) => unknown) => server.messages.filter(matches).map(({ id }) => id)
  return {
    ...opened,
    server,
    loaded,
    // These two look at the messages on the server, not at what the store shows, so they tell
    // whether a change has really arrived there.
    archived: () => idsOf(({ mailboxIds }) => mailboxIds.archive),
    read: () => idsOf(({ unread }) => !unread),
  }
}
