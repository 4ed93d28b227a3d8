/*
 * Opens real composers on a fake account whose server calls are recorded and can be made to fail.
 * Importing it also registers hooks that put each test on a fake clock, so delays in the composer
 * only move on when a test calls `pass`. `openComposer` returns the composer together with the
 * lists and mocks that steer and observe its server.
 */
import { afterEach, beforeEach, vi } from 'vitest'
import type { SavedDraft } from '../../shared/mail/drafts.ts'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import { draftScope } from '../api/draft-scope.ts'
import type { MailMessage } from '../api/message.ts'
import { ApiError } from '../api/request.ts'
import type { LiveSource } from '../api/source.ts'
import type { Environment } from '../lib/environment.ts'
import { testWorkspace } from '../workspace/test-workspace.ts'
import type { DraftRequest } from './composer-draft.ts'
import { createComposer } from './create-composer.ts'
import { IN_TAB_DRAFTS } from './in-tab-drafts.ts'
import { type ComposeIntent, Writing } from './writing.ts'

export const SCOPE = draftScope('mail', 'mira', 'a')
export const identity = {
  id: 'i',
  name: 'Mira',
  email: 'mira@tavro.test',
  replyTo: [],
  bcc: [],
  textSignature: '',
  htmlSignature: '',
}
const rights = { mayReadItems: true, mayAddItems: true, mayRemoveItems: true }
export const writingOptions = {
  draftsEnabled: true,
  sendingEnabled: true,
  uploadsEnabled: true,
  identities: [identity],
  draftMailboxes: [{ id: 'drafts', name: 'Drafts', rights }],
  limits: { uploadBytes: 1000, attachmentsBytes: 1000, objectsPerSet: null },
} as unknown as WritingOptions

// For all tests that import this file.
beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  // These drafts live in the module, so they would otherwise carry over into the next test.
  IN_TAB_DRAFTS.clear()
})

export type Sending = NonNullable<LiveSource['sendDraft']>

/** Opens a composer with a server that fails on request. */
export async function openComposer(
  intent: ComposeIntent = {},
  members: Partial<LiveSource> = {},
  options = writingOptions,
  environment: Partial<Environment> = {},
) {
  // Holds every attempt to save, including those that fail.
  const saves: DraftRequest[] = []
  // A queue with one entry for each save. An `undefined` entry lets its save succeed, so pushing
  // `undefined` and then an error makes the second save fail.
  const failures: (Error | undefined)[] = []
  const mail = {
    async saveDraft(draft: DraftRequest) {
      saves.push(draft)
      // Gives tests 100 ms in which a save is under way. The failure is taken after the wait, so
      // it can still be added during that time.
      await new Promise((resolve) => setTimeout(resolve, 100))
      const failure = failures.shift()
      if (failure) throw failure
      // The number counts failed attempts too: after one failure, the next save returns `r2`.
      return { ...draft, id: `r${saves.length}`, requiresNewRevision: false } as unknown as SavedDraft
    },
    sendDraft: vi.fn(async () => ({ status: 'accepted' as const })),
    sendStatus: vi.fn(async () => ({ status: 'accepted' as const })),
    ...members,
  }
  const writing = new Writing(testWorkspace({ draftScope: SCOPE, ...mail }, options, environment))
  writing.set({ intent })
  const composer = createComposer(writing)
  const stop = composer.start()
  // Settles what starting has triggered without advancing the clock, so no save can finish here.
  await pass(0)
  return { composer, saves, failures, mail, stop }
}

/** An error with this status and code. The code is also its text. */
export const refused = (status: number, code: string) => new ApiError(status, code, code)
/** Lets time pass. */
export const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

/** A message to reply to. */
export const message = {
  subject: 'Ladder',
  body: ['Long or short?'],
  addresses: { from: ['jonas@tavro.test'], to: [identity.email], cc: [], bcc: [], replyTo: [] },
  messageIds: [],
  references: [],
  inReplyTo: [],
  files: [],
  forwardAttachments: [],
} as unknown as MailMessage
