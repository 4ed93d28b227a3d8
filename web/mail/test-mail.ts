/*
 * Provides test data and a wrapper for rendering mail components without a real mail store. The
 * wrapper places a fixed controller and a workspace in the contexts that components read from. A
 * test passes just the fields it is about, and these replace the defaults.
 */
import { createElement, type ReactNode } from 'react'
import type { MailMessage } from '../api/message.ts'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { WorkspaceContext } from '../workspace/use-workspace.ts'
import type { MailController } from './store/mail-controller.ts'
import { MailControllerContext } from './use-mail.ts'

/** A message for the reader's tests. */
export function testMessage(fields: Partial<MailMessage> = {}): MailMessage {
  // The given fields replace defaults as a whole: passing `addresses` with only `to` drops the
  // default `from`.
  return {
    id: 'm1',
    threadId: 't1',
    receivedAt: '2026-03-02T10:42:00Z',
    keywords: {},
    mailboxIds: { inbox: true },
    from: 'Bo Lind',
    email: 'bo@example.org',
    subject: 'Saturday',
    preview: '',
    addresses: { from: ['bo@example.org'], to: ['ann@example.org'], cc: [], bcc: [], replyTo: [] },
    recipients: ['ann@example.org'],
    messageIds: [],
    references: [],
    inReplyTo: [],
    isDraft: false,
    editableDraft: false,
    unread: false,
    star: false,
    time: '10:42',
    day: 'Mar 2, 2026',
    folder: 'Inbox',
    labels: [],
    files: [],
    hasAttachment: false,
    forwardAttachments: [],
    inlineImages: [],
    body: ['Hello'],
    truncated: false,
    encodingProblem: false,
    incompleteBody: false,
    sign: '',
    ...fields,
  }
}

/** Renders components with a mail controller that only has the given properties. */
export function withMail(properties: Partial<MailController>, children: ReactNode, workspace = testWorkspace()) {
  // The cast hides what is missing: a property that is neither listed here nor passed in is
  // undefined when a component reads it.
  const complete = {
    live: true,
    imageScope: 'account',
    rows: [],
    mailboxes: [],
    checkedRows: [],
    readerScroll: { current: null },
    selectedMessage: properties.message,
    ...properties,
  } as unknown as MailController
  // The state is built once, so each read returns the same object. Listeners are not called, so a
  // test needs a new call to show another state.
  const store = { read: () => complete, subscribe: () => () => {} }
  return createElement(
    WorkspaceContext,
    { value: workspace },
    createElement(MailControllerContext, { value: store }, children),
  )
}
