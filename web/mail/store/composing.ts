/*
 * Opens the composer for new messages, replies, forwards and drafts, and settles which account
 * writes them. For live accounts, `open` resets the compose fields before it sets new ones, so
 * nothing of an earlier message remains. In the combined inbox, `retargetCompose` goes first: it
 * finds the owning account and loads its writing options. Effects keep the offers to other
 * workspaces, the senders of other mailboxes and the sample reply in step with the state. Changes
 * to sender settings run exclusively and are read back and compared before success is reported.
 */
import type { IdentityCreateAction, IdentitySaveAction } from '../../../shared/identities.ts'
import type { MailAddress, SenderIdentity, WritingOptions } from '../../../shared/mail.ts'
import type { DraftScope } from '../../api/draft-scope.ts'
import type { MailMessage } from '../../api/message.ts'
import type { LiveSource } from '../../api/source.ts'
import type { MailtoFields } from '../../safe-html/mailto.ts'
import { accountSources } from '../../workspace/account.ts'
import { readSampleTexts, writeSampleTexts } from '../sample/sample-texts.ts'
import { fromButton, openMessage, runExclusive } from './changes.ts'
import type { MailState, StoreCore } from './core.ts'
import { reload } from './loading.ts'
import type { ComposeState, OtherSenders, QuickReply, ReplyMode } from './record.ts'

const UNAVAILABLE = 'Writing is unavailable for this mailbox.'
const NOT_CONNECTED = 'This mailbox is no longer connected.'
const SETTINGS_BUSY = 'Sender settings are unavailable while another change is in progress.'
const OTHER_SETTINGS = 'The server returned different sender settings. Reload to review them.'

/** An empty new message of the account that is shown. */
export const NOT_COMPOSING: ComposeState & Pick<MailState, 'composeSource' | 'composeOptions'> = {
  composeOpen: false,
  composeSource: undefined,
  composeOptions: undefined,
  draftIntent: undefined,
  draftToEdit: undefined,
  newRecipient: '',
  mailtoDraft: undefined,
  preparedAttachment: undefined,
  composeIdentity: '',
  composeNotice: '',
}

/** Other workspaces can have a message written while this account has drafts. */
export function offerWriting(core: StoreCore): void {
  const { handOvers } = core.workspace
  core.effect(
    () => [core.writingOptions?.draftsEnabled === true],
    () => {
      if (!core.writingOptions?.draftsEnabled) return undefined
      handOvers.set({
        // Callers may pass only some fields. With just a recipient, the empty strings stand in for
        // cc, bcc, subject and body, and the given fields win because they are spread last.
        write: (fields = {}) => composeEmailLink(core, { to: '', cc: '', bcc: '', subject: '', body: '', ...fields }),
        writeWithFile: (file, subject, body) => composeWithAttachment(core, file, subject, body),
      })
      // Withdraws both functions again, so that no other workspace keeps one that is bound to this
      // store.
      return () => handOvers.set({ write: undefined, writeWithFile: undefined })
    },
  )
}

/** While a message is written, the senders of the other mailboxes are offered too. */
export function keepOtherSenders(core: StoreCore): void {
  // The scope of the writing account is included because that account is left out of the offered
  // senders, so the list must be loaded again when it changes.
  core.effect(
    () => [core.source, core.state.composeOpen, composeTarget(core)?.draftScope],
    () => {
      // Cleared before loading, so that senders found for the previous account aren't offered in
      // the meantime. The check avoids setting a new state when the list is already empty.
      if (core.state.otherSenders.length) core.set({ otherSenders: [] })
      if (!core.state.composeOpen) return undefined
      const cancel = new AbortController()
      // Not awaited: the composer can be used at once, and the senders are added when all accounts
      // have answered.
      loadOtherSenders(core, cancel.signal)
      return () => cancel.abort()
    },
  )
}

/** A reply that was begun in the sample mailbox opens with its message, where those are listed. */
export function keepSampleReply(core: StoreCore): void {
  core.effect(
    () => [core.state.selected, core.state.folder],
    () => {
      const { selected, folder } = core.state
      const begun = core.source.mode === 'demo' && folder === 'Drafts' && readSampleTexts().replies[selected ?? '']
      // Also sets false, so that going to another message or folder closes a reply that was shown
      // before.
      core.set({ replyOpen: Boolean(begun) })
      return undefined
    },
  )
}

/** The account that the composer writes with. After a new sign-in that is another source of the same account. */
export function composeTarget({ source, state }: StoreCore): LiveSource | undefined {
  if (source.mode !== 'live') return undefined
  const chosen = state.composeSource
  // Without an explicit choice, the combined inbox writes with its default account and a single
  // mailbox with itself.
  if (!chosen) return source.unified?.defaultSource ?? source
  const now = [...accountSources(source), ...(source.peers ?? []).map((peer) => peer.source)]
  // Compared by scope, because after a new sign-in the source is a different object. If no current
  // source matches, the chosen one is still returned, so a result does not prove that the account
  // is still connected.
  return now.find(({ draftScope }) => draftScope === chosen.draftScope) ?? chosen
}

export function replyEnabled(core: StoreCore): boolean {
  if (core.source.mode !== 'live') return false
  // The account that the open message came from decides first. Its `false` stands, because `??`
  // goes on to the options of the shown account only for null and undefined.
  return openMessage(core)?.origin?.draftsEnabled ?? core.writingOptions?.draftsEnabled === true
}

export function setComposeOpen(core: StoreCore, composeOpen: boolean): void {
  // Closing drops the prepared file at once. The other compose fields stay until `open` resets
  // them.
  core.set(composeOpen ? { composeOpen } : { composeOpen, preparedAttachment: undefined })
  if (composeOpen) return
  // An open draft may have been replaced by its next revision.
  if (core.state.opened?.isDraft) reload(core)
  else core.checkMail()
}

export function openCompose(core: StoreCore, fields: Partial<ComposeState> = {}): void {
  // No message is involved here, so the undefined id makes the combined inbox write with its
  // default account.
  if (isCombined(core)) retargetCompose(core, undefined, fields)
  else open(core, fields)
}

export function composeEmailLink(core: StoreCore, mailtoDraft: MailtoFields): void {
  if (!replyEnabled(core) || core.busy) {
    core.workspace.notices.notify(UNAVAILABLE)
    return
  }
  const fields = { newRecipient: mailtoDraft.to, mailtoDraft }
  const message = openMessage(core)
  // A link followed while a message is open is written from the account that owns this message.
  if (isCombined(core) && message) retargetCompose(core, message.id, fields)
  else openCompose(core, fields)
}

export function composeWithAttachment(core: StoreCore, preparedAttachment: File, subject: string, body: string): void {
  // Throws instead of showing a notice, so that the caller learns that its file was not taken. An
  // open composer is refused too, because `open` would reset what it holds.
  if (!core.writingOptions?.draftsEnabled || core.busy || core.state.composeOpen)
    throw new Error('Finish or close your current draft before sharing an attachment.')
  openCompose(core, { preparedAttachment, mailtoDraft: { to: '', cc: '', bcc: '', subject, body } })
}

export function respond(core: StoreCore, mode: ReplyMode, quick?: QuickReply): void {
  const message = openMessage(core)
  if (message && core.source.mode === 'demo') respondInSample(core, mode, message)
  // Also ends the case of the sample mailbox, which is done by now: `replyEnabled` is false for a
  // source that isn't live.
  if (!message || message.isDraft || !replyEnabled(core) || core.busy) return
  if (!isCombined(core)) open(core, { draftIntent: { mode, message, quick } })
  else
    retargetCompose(core, message.id, async (source, id) => {
      // The account's own copy, with the ids that the account knows.
      return { draftIntent: { mode, message: await source.message(id), quick } }
    })
}

/** Nothing leaves the sample mailbox: a reply is written under its message, a forwarded one in a dialog. */
function respondInSample(core: StoreCore, mode: ReplyMode, { from, subject, body }: MailMessage): void {
  if (mode !== 'forward') {
    core.set({ replyOpen: true, mailOpen: true })
    return
  }
  // The empty first part leaves a blank space above the quoted message for the person's own words.
  // With the paragraphs "Hi" and "Bye", the sender line, "Hi" and "Bye" follow, separated by blank
  // lines. The strong tags are removed because this is plain text.
  const text = ['', `From: ${from}`, ...body].join('\n\n').replace(/<\/?strong>/g, '')
  // Has to be written before the composer opens, because the state below carries no text itself.
  writeSampleTexts({ compose: { to: '', subject: `Fwd: ${subject}`, body: text } })
  core.set({ composeOpen: true })
}

export function editDraft(core: StoreCore): void {
  const { selected } = core.state
  if (!selected || !replyEnabled(core)) return
  // The account may know the draft by another id than the combined inbox does, so the id from the
  // owner lookup is used.
  if (isCombined(core)) retargetCompose(core, selected, (_, id) => ({ draftToEdit: id }))
  else open(core, { draftToEdit: selected })
}

export async function editScheduledDraft(core: StoreCore, source: LiveSource, draftToEdit: string): Promise<void> {
  // Sources are compared as objects, so one that has been replaced or removed since is refused.
  if (!accountSources(core.source).includes(source)) throw new Error(NOT_CONNECTED)
  const composeOptions = await writingOptionsOf(source)
  // The store may have stopped while the options were loading; then the composer must not open.
  if (core.running) open(core, { draftToEdit }, { composeSource: source, composeOptions })
}

export async function switchComposeAccount(
  core: StoreCore,
  key: DraftScope,
  composeIdentity: string,
  mailtoDraft: MailtoFields,
  composeNotice = '',
): Promise<void> {
  const peer = core.source.mode === 'live' && core.source.peers?.find((one) => one.key === key)
  if (!peer) throw new Error(NOT_CONNECTED)
  const composeOptions = await writingOptionsOf(peer.source)
  // Checked before anything is set, so that the current message stays as it is if the new account
  // lacks this sender.
  if (!composeOptions.identities.some(({ id }) => id === composeIdentity)) throw new Error(UNAVAILABLE)
  if (!core.running) return
  // `open` resets every field that isn't listed here, so what was written so far survives only in
  // `mailtoDraft`.
  const fields = { composeIdentity, composeNotice, mailtoDraft, newRecipient: mailtoDraft.to }
  open(core, fields, { composeSource: peer.source, composeOptions })
}

export async function createIdentity(core: StoreCore, action: IdentityCreateAction): Promise<SenderIdentity> {
  const create = core.source.createIdentity
  if (!create || !mayEditSenders(core)) throw new Error(SETTINGS_BUSY)
  return runExclusive(core, async () => {
    const { id, unchanged } = await create(action)
    const identity = await storedIdentity(core, id)
    // The id alone doesn't count as success: the stored sender must have the same address and the
    // trimmed name, so " Ann " has to come back as "Ann". A sender that isn't found fails this
    // check too, which is why it can be returned below without another test.
    if (identity?.email !== action.email || identity.name !== action.name.trim()) throw new Error(OTHER_SETTINGS)
    core.workspace.notices.notify(unchanged ? 'Existing sender selected.' : 'Sender added.', 'nav')
    return identity
  })
}

/** The settings are read again, so that the dialog shows what the server keeps, not what it was sent. */
export async function saveIdentity(core: StoreCore, action: IdentitySaveAction): Promise<void> {
  const save = core.source.saveIdentity
  if (!save || !mayEditSenders(core)) throw new Error(SETTINGS_BUSY)
  await runExclusive(core, async () => {
    await save(action)
    const identity = await storedIdentity(core, action.id)
    const { name, textSignature, htmlSignature, replyTo, bcc } = action
    // Line ends are unified first, so a signature sent with CR LF matches one stored with LF. A
    // missing stored signature equals an empty one.
    if (identity?.name !== name.trim() || (identity.textSignature ?? '') !== withLineFeeds(textSignature))
      throw new Error(OTHER_SETTINGS)
    // An undefined signature was not part of the change, so it isn't compared. An empty one is,
    // and must come back empty or missing.
    if (htmlSignature !== undefined && (identity.htmlSignature ?? '') !== withLineFeeds(htmlSignature))
      throw new Error('The server returned a different formatted signature. Reload to review it.')
    if (!sameAddresses(replyTo, identity.replyTo) || !sameAddresses(bcc, identity.bcc))
      throw new Error('The server returned different sender addresses. Reload to review them.')
    core.workspace.notices.notify('Sender settings saved.', 'nav')
  })
}

function open(
  core: StoreCore,
  fields: Partial<ComposeState>,
  target?: Pick<MailState, 'composeSource' | 'composeOptions'>,
): void {
  // The order of the spreads matters: defaults, then the fields of this message, then the account.
  // Without a target the account is reset too, and `composeTarget` falls back to the one that is
  // shown.
  core.set({ ...NOT_COMPOSING, ...fields, ...target, composeOpen: true })
  core.workspace.navigation.set({ sidebarShown: false })
}

function isCombined({ source }: StoreCore): boolean {
  return source.mode === 'live' && source.unified !== undefined
}

type Fields = Partial<ComposeState>

/** In the combined inbox the composer writes in the account that owns the message, else in the default one. */
function retargetCompose(
  core: StoreCore,
  messageId: string | undefined,
  fields: Fields | ((source: LiveSource, id: string) => Fields | Promise<Fields>),
): void {
  const { source } = core
  if (source.mode !== 'live' || !source.unified) return
  const { owner, defaultSource } = source.unified
  fromButton(core, async () => {
    const target = messageId ? owner(messageId) : { source: defaultSource, id: '' }
    // Loaded before any state is set, so the composer stays closed if the account doesn't permit
    // drafts.
    const options = await writingOptionsOf(target.source)
    // A function is used where the fields depend on the account: a reply loads the account's own
    // copy of the message, and a draft needs the account's own id.
    const opened = typeof fields === 'function' ? await fields(target.source, target.id) : fields
    // Senders are managed in an account of its own, not in the combined inbox.
    const composeOptions = { ...options, identityEditingEnabled: false }
    if (core.running) open(core, opened, { composeSource: target.source, composeOptions })
  })
}

async function writingOptionsOf(source: LiveSource): Promise<WritingOptions> {
  const options = await source.writingOptions?.()
  // A source without this method, without options or with drafts turned off ends in the same
  // error, so callers can rely on drafts being enabled.
  if (!options?.draftsEnabled) throw new Error(UNAVAILABLE)
  return options
}

async function loadOtherSenders(core: StoreCore, signal: AbortSignal): Promise<void> {
  const { source } = core
  if (source.mode !== 'live' || !source.peers) return
  const scope = composeTarget(core)?.draftScope
  const asked = source.peers
    .filter(({ key }) => key !== scope)
    .map(async ({ key, name, username, source: peer }): Promise<OtherSenders[]> => {
      // A failing account counts as one without senders. Otherwise a single rejection would make
      // `Promise.all` fail and hide the senders of the others.
      const options = await peer.writingOptions?.(signal).catch(() => undefined)
      const identities = options?.draftsEnabled ? options.identities : []
      const senders = identities.map(({ id, name, email }) => ({ id, name, email }))
      return senders.length ? [{ key, name, username, identities: senders }] : []
    })
  // Accounts without senders gave an empty list and vanish here. The rest keep the order of the
  // peers, whichever answered first.
  const otherSenders = (await Promise.all(asked)).flat()
  // After an abort the composer has been closed or its account changed, so a late result must not
  // overwrite the newer state.
  if (!signal.aborted && otherSenders.length) core.set({ otherSenders })
}

function mayEditSenders({ writingOptions, busy }: StoreCore): boolean {
  return writingOptions?.identityEditingEnabled === true && !busy
}

async function storedIdentity(core: StoreCore, id: string): Promise<SenderIdentity | undefined> {
  // Asks for the options again, because those held by the store may predate the change that is
  // being checked.
  const { identities } = await core.workspace.account.refreshWritingOptions()
  return identities.find((identity) => identity.id === id)
}

function withLineFeeds(text: string): string {
  return text.replaceAll('\r\n', '\n')
}

/** A list that was not given was not changed. */
function sameAddresses(given: MailAddress[] | null | undefined, stored: MailAddress[] | null): boolean {
  // Undefined matches whatever is stored, while null stands for no addresses and must match a
  // missing or empty list.
  return given === undefined || addressText(given) === addressText(stored)
}

function addressText(addresses: MailAddress[] | null): string {
  // The order of the addresses counts. A missing name equals an empty one, so a name that one side
  // leaves out and the other sends empty makes no difference.
  return JSON.stringify((addresses ?? []).map(({ name, email }) => [name || '', email]))
}
