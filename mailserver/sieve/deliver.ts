/*
 * Takes an incoming message to its end in one account: it is filed, redirected, refused, answered
 * or dropped. The active script only yields a list of actions, and the effects on folders and the
 * outbox happen here afterwards. If the script can't be run, the list is replaced by one that
 * files the message in the Inbox. Vacation replies and the "duplicate" test share one memory of
 * recent actions for each account, kept apart by the prefix of their keys.
 */
import { randomUUID } from 'node:crypto'
import { headerValues, last } from '../../server/mime/headers.ts'
import { fold, headerText, render, textEntity } from '../../server/mime/write.ts'
import { dateHeader } from '../../server/mime/write-headers.ts'
import { applyCancellation } from '../calendar/apply-cancellation.ts'
import type { Account, Mailbox } from '../store/account.ts'
import type { Message } from '../store/messages.ts'
import { asAddresses, parseMessage } from '../store/parsed-message.ts'
import type { Store } from '../store/store.ts'
import { parseScript } from './parse-script.ts'
import { type Action, type Destination, runScript, type VacationReply } from './run-script.ts'
import type { Environment, IncomingMail } from './scope.ts'
import { composeReply, shouldReply } from './vacation-reply.ts'

/** A message that has passed more servers is in a loop. Scripts no longer apply to it. */
const MAX_HOPS = 20

/** What the scripts of an account did recently, and until when that is remembered. */
const recentActions = new WeakMap<Account, Map<string, number>>()

/**
 * Delivers a message. The account's active script decides what happens to it. Without a script it goes to the Inbox.
 * Returns undefined if no copy remains in the account.
 */
export function deliver(store: Store, account: Account, source: Buffer, sender?: string): Message | undefined {
  // This comes before the script is run, so it also happens for a message that the script
  // discards.
  applyCancellation(account, source)
  const script = account.sieveScripts.all().find(({ isActive }) => isActive)
  if (!script) return fileMessage(store, account, source, [findInbox(account)])
  const parsed = parseMessage(source)
  const { headers } = parsed.root
  // An empty sender is kept, because only a missing one is replaced by the address in the From
  // header. It later prevents a rejection from being sent.
  const from = sender ?? asAddresses(last(headers, 'From') ?? '')[0]?.email ?? ''
  const mail: IncomingMail = { parsed, size: source.length, from, to: account.login }
  const actions = runActiveScript(store, account, script.blobId, mail)

  const fileActions = actions.filter((action) => action.kind === 'file')
  // The set keeps a folder from being listed twice when several actions lead to the same mailbox
  // object. Looking up a destination may create the folder.
  const mailboxes = new Set(fileActions.map(({ destination }) => findDestination(account, destination)))
  // There is one message for all folders, so it can have only one set of flags. The last filing
  // action decides.
  const flags = fileActions.at(-1)?.flags
  // Stalwart executes only one redirect of a script.
  const redirect = actions.find((action) => action.kind === 'redirect')
  // Without a filing action, as after a discard, nothing is stored and the result is undefined.
  const message = mailboxes.size > 0 ? fileMessage(store, account, source, [...mailboxes], flags) : undefined
  if (redirect) store.outbox.send(from, [redirect.to], source)
  for (const action of actions) {
    // The rejection has an empty envelope sender, as is usual for delivery reports, so that
    // servers don't answer it with another report.
    if (action.kind === 'reject' && from) store.outbox.send('', [from], composeRejection(mail, action.reason, store))
    if (action.kind === 'reply') sendVacationReply(store, account, mail, action.reply)
  }
  return message
}

function runActiveScript(store: Store, account: Account, blobId: string, mail: IncomingMail): Action[] {
  const keepInInbox: Action[] = [{ kind: 'file', destination: { role: 'inbox' }, flags: [] }]
  const hops = headerValues(mail.parsed.root.headers, 'Delivered-To')
  // With exactly 20 such headers the script still runs. From 21 on, the message goes to the Inbox
  // without redirects or replies.
  if (hops.length > MAX_HOPS) return keepInInbox
  try {
    // The script is loaded inside the try, so a failure to find or decode it also ends in the
    // Inbox.
    const script = store.blobs.find(blobId)!.blob.origin.source.toString()
    return runScript(parseScript(script), mail, createEnvironment(store, account))
  } catch (error) {
    // A failing script must not lose mail.
    console.error(error)
    return keepInInbox
  }
}

function createEnvironment({ clock }: Store, account: Account): Environment {
  return {
    now: clock.now(),
    // These functions search the folders when a test calls them, not when the environment is
    // created.
    hasMailbox: (path) => findByPath(account, path) !== undefined,
    hasMailboxId: (id) => account.mailboxes.get(id) !== undefined,
    hasRole: (role) => findByRole(account, role) !== undefined,
    isRepeated: (id, seconds) => checkRepeated(account, `duplicate\n${id}`, clock.now(), seconds),
  }
}

/** Returns whether something was done recently, and remembers that it was done now. */
function checkRepeated(account: Account, key: string, now: number, seconds: number): boolean {
  const actions = recentActions.get(account) ?? new Map<string, number>()
  recentActions.set(account, actions)
  // The map holds the time in milliseconds at which each action is forgotten. An action done at
  // 1000 for 60 seconds is stored with 61000. It counts as repeated at 60999, but as new at 61000.
  // A repetition returns early and doesn't extend the period.
  if ((actions.get(key) ?? 0) > now) return true
  actions.set(key, now + seconds * 1000)
  return false
}

function sendVacationReply(store: Store, account: Account, mail: IncomingMail, reply: VacationReply): void {
  const now = store.clock.now()
  const { from, to } = mail
  // This check must come first, because checkRepeated also records the reply. In the other order,
  // a message that gets no reply would suppress the reply to a later one.
  if (!shouldReply(mail, reply)) return
  // The key has the sender and the handle, so each sender gets one reply per handle within the
  // period.
  if (checkRepeated(account, `reply\n${from.toLowerCase()}\n${reply.handle}`, now, reply.seconds)) return
  store.outbox.send(to, [from], composeReply(mail, reply, now))
}

function composeRejection({ from, to }: IncomingMail, reason: string, { clock }: Store): Buffer {
  const text = textEntity('text/plain', `Your message to ${to} was refused:\n\n${reason}\n`)
  const headers = [
    'From: Mail Delivery Subsystem <MAILER-DAEMON@localhost>',
    `To: <${from}>`,
    fold(`Subject: ${headerText('Failed to deliver message')}`),
    `Date: ${dateHeader(new Date(clock.now()).toISOString())}`,
    `Message-ID: <${randomUUID()}@localhost>`,
    'Auto-Submitted: auto-replied',
    'MIME-Version: 1.0',
    ...text.headers,
  ]
  // Latin-1 writes one byte per character, so the rendered text must not have characters above
  // U+00FF.
  return Buffer.from(render({ headers, body: text.body }), 'latin1')
}

/** Adds a message to folders, with flags as scripts write them. */
export function fileMessage(
  { clock }: Store,
  account: Account,
  source: Buffer,
  mailboxes: readonly Mailbox[],
  flags: readonly string[] = [],
): Message {
  // System flags become keywords: "\Seen" turns into "$seen". Other flags keep their spelling.
  const keywords = flags.map((flag) => (flag.startsWith('\\') ? `$${flag.slice(1).toLowerCase()}` : flag))
  const mailboxIds = mailboxes.map(({ id }) => id)
  const message = account.messages.add({ origin: { source }, mailboxIds, keywords, receivedAt: clock.now() })
  account.journal.record('EmailDelivery', message.id, 'created')
  return message
}

function findDestination(account: Account, { id, role, path = '', creates }: Destination): Mailbox {
  // The most specific reference wins: the id, then the role, then the path. If none of them leads
  // to a folder, it is created at the path or the Inbox takes its place.
  return (
    account.mailboxes.get(id ?? '') ??
    findByRole(account, role) ??
    findByPath(account, path) ??
    (creates ? account.mailboxAt(path) : findInbox(account))
  )
}

/**
 * Every account must have a folder with the role "inbox", since this is the last resort of a
 * delivery.
 */
const findInbox = (account: Account) => findByRole(account, 'inbox')!

function findByRole(account: Account, role: string | undefined): Mailbox | undefined {
  // Without the check for undefined, a missing role would match a folder that has none.
  return account.mailboxes.all().find((mailbox) => role !== undefined && mailbox.role === role)
}

/** Returns the folder at a path, in any letter case. */
function findByPath(account: Account, path: string): Mailbox | undefined {
  let current: Mailbox | undefined
  // Each name is searched only among the children of the folder before it. For "Work/Reports",
  // "work" has to be at the top level, where parentId is null, and "reports" directly below it.
  for (const name of path.toLowerCase().split('/')) {
    const parentId = current?.id ?? null
    current = account.mailboxes.all().find((each) => each.parentId === parentId && each.name.toLowerCase() === name)
    if (!current) return undefined
  }
  return current
}
