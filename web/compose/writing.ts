import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import type { DraftScope } from '../api/draft-scope.ts'
import type { LiveSource } from '../api/source.ts'
import { Store } from '../lib/store.ts'
import type { MailtoFields } from '../safe-html/mailto.ts'
import { allSources } from '../workspace/account.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { ReplyRequest } from '../workspace/workspace-commands.ts'
import { IN_TAB_DRAFTS } from './in-tab-drafts.ts'
import { reportUnsent } from './unfinished-sending.ts'
import {
  forOtherAccount,
  inOwnAccount,
  WRITING_UNAVAILABLE,
  writableAccount,
  writingOptionsOf,
} from './writing-account.ts'

/** What the user wants to write: a new message, unless `reply` or `draftId` is given. */
export interface ComposeIntent {
  reply?: ReplyRequest
  /** The saved draft to open. */
  draftId?: string
  permanentDraftId?: string
  fields?: Partial<MailtoFields>
  files?: File[]
  /** The initial sender. */
  identityId?: string
  /** The first notice in the composer. */
  notice?: string
}

interface WritingState {
  /** Null while the composer is closed. */
  intent: ComposeIntent | null
  /** The account to write in, if it isn't the one that is shown. */
  chosenAccount?: { source: LiveSource; options: WritingOptions }
  otherSenders: OtherSenders[]
  /** The composer is hidden while its message is being sent. A bar shows the countdown, and the page can be used. */
  isHidden: boolean
  /** The composer opens for another message as soon as the hidden one was sent. */
  isOpening: boolean
}

/** The senders of another signed-in mailbox. */
interface OtherSenders {
  key: DraftScope
  name: string
  username: string
  identities: Pick<SenderIdentity, 'id' | 'name' | 'email'>[]
}

const NOT_CONNECTED = 'This mailbox is no longer connected.'
const COMPOSER = 'composer'

/** What the user is writing, and in which account. */
export class Writing extends Store<WritingState> {
  readonly workspace: Workspace
  /** Aborted to undo sending or, with `SEND_NOW` as the reason, to send without waiting. */
  undoPeriod = new AbortController()
  /** Sends the hidden message without waiting for the countdown. Returns whether it was sent. Set by the composer. */
  sendNow = async () => true

  constructor(workspace: Workspace) {
    super({ intent: null, otherSenders: [], isHidden: false, isOpening: false }, workspace.account)
    this.workspace = workspace
    this.#offerHandOvers()
    // Some people type before the composer is open. Their words must not be taken for shortcuts.
    this.effect(
      () => [this.state.isOpening || (this.state.intent !== null && !this.state.isHidden)],
      (isComposing) => workspace.navigation.set({ isComposing, ...(isComposing && { savedDraft: undefined }) }),
    )
    // After signing in again, reopen the message that was being written when the session ended.
    this.effect(
      () => [this.options?.draftsEnabled, this.#liveSource],
      (draftsEnabled, source) => {
        if (!draftsEnabled || !source || this.state.intent) return
        if (IN_TAB_DRAFTS.has(this.source!.draftScope)) this.set({ intent: {} })
        else this.#reopenInOtherAccount(source)
      },
    )
    this.effect(
      () => [this.#liveSource],
      (source) => {
        const controller = new AbortController()
        for (const each of source ? allSources(source) : [])
          reportUnsent(workspace, each, controller.signal).catch(() => {})
        return () => controller.abort()
      },
    )
    // While the composer is open, it also offers the senders of the other mailboxes.
    this.effect(
      () => [this.state.intent !== null, this.#liveSource, this.source?.draftScope],
      (isWriting) => {
        if (this.state.otherSenders.length) this.set({ otherSenders: [] })
        if (!isWriting) return
        return this.request(
          (signal) => this.#readOtherSenders(signal),
          (otherSenders) => otherSenders.length && this.set({ otherSenders }),
          () => {},
        )
      },
    )
  }

  /** The account to write in. Signing in again creates a new source for the same account. */
  get source(): LiveSource | undefined {
    const liveSource = this.#liveSource
    const { chosenAccount } = this.state
    if (!chosenAccount) return liveSource?.unified?.defaultSource ?? liveSource
    const reachable = liveSource ? allSources(liveSource) : []
    return reachable.find(({ draftScope }) => draftScope === chosenAccount.source.draftScope) ?? chosenAccount.source
  }

  get options(): WritingOptions | undefined {
    return this.state.chosenAccount?.options ?? this.workspace.account.state.writingOptions
  }

  /** Loads the senders again. */
  async refreshOptions(): Promise<void> {
    const { chosenAccount } = this.state
    if (!chosenAccount) return void (await this.workspace.account.refreshWritingOptions())
    const options = await this.source?.writingOptions?.()
    if (options && chosenAccount === this.state.chosenAccount)
      this.set({ chosenAccount: { ...chosenAccount, options: { ...options, identityCreationEnabled: false } } })
  }

  close(): void {
    this.set({ intent: null, chosenAccount: undefined, isHidden: false })
  }

  /** Continues the message in another signed-in mailbox. */
  async switchAccount(key: DraftScope, identityId: string, fields: MailtoFields, notice = ''): Promise<void> {
    const peer = this.#liveSource?.peers?.find((one) => one.key === key)
    if (!peer) throw new Error(NOT_CONNECTED)
    const options = await writingOptionsOf(peer.source)
    if (!options.identities.some(({ id }) => id === identityId)) throw new Error(WRITING_UNAVAILABLE)
    await this.#open({ identityId, notice, fields }, { source: peer.source, options })
  }

  get #liveSource(): LiveSource | undefined {
    const { source } = this.workspace.account.state
    return source.mode === 'live' ? source : undefined
  }

  #offerHandOvers(): void {
    const { account, commands } = this.workspace
    this.effect(
      () => [this.#liveSource !== undefined],
      (isLive) => {
        if (!isLive) return
        commands.set({
          composeFrom: (messageId, fields) => this.#openFor(messageId, { fields }),
          reply: (reply) => void this.#openFor(reply.message.id, { reply }),
          editDraft: (id, options) => this.#editDraft(id, options),
          isBeingSent: (id, source) => this.state.isHidden && source.mode === 'live' && isOpenIn(source, id),
        })
        return () =>
          commands.set({ composeFrom: undefined, reply: undefined, editDraft: undefined, isBeingSent: undefined })
      },
    )
    this.effect(
      () => {
        const { unified, ownAccount } = this.#liveSource ?? {}
        const options = unified ? unified.newMessageAccount()?.options : account.state.writingOptions
        const { draftsEnabled = !this.#liveSource, uploadsEnabled = false } = options ?? {}
        const hasOwnAccount = ownAccount !== undefined
        return [hasOwnAccount || draftsEnabled, hasOwnAccount || (draftsEnabled && uploadsEnabled)]
      },
      (canWrite, canAttach) => {
        if (!canWrite) return
        commands.set({ compose: (fields) => this.#openFor(undefined, { fields }) })
        if (canAttach)
          commands.set({
            composeWithFile: (file, subject, body) =>
              this.#openFor(undefined, { files: [file], fields: { subject, body } }),
          })
        return () => commands.set({ compose: undefined, composeWithFile: undefined })
      },
    )
  }

  async #editDraft(
    draftId: string,
    { source, permanentDraftId }: { source?: LiveSource; permanentDraftId?: string } = {},
  ): Promise<void> {
    if (!source) {
      this.#openFor(draftId, { draftId, permanentDraftId })
      return
    }
    if (!this.#liveSource || !allSources(this.#liveSource).includes(source)) throw new Error(NOT_CONNECTED)
    await this.#open({ draftId }, { source, options: await writingOptionsOf(source) })
  }

  /**
   * Opens the composer in the account that owns the message or, if nothing can be written there, in the user's own
   * account. Returns whether it is open.
   */
  async #openFor(messageId: string | undefined, intent: ComposeIntent): Promise<boolean> {
    const { account, changes, navigation } = this.workspace
    const source = this.#liveSource
    const unified = source?.unified
    const newMessageAccount = unified?.newMessageAccount(navigation.state.openAccount)
    const isWritable = account.state.writingOptions?.draftsEnabled || !source?.ownAccount
    if (!source || (!unified && isWritable)) return this.#open(intent)
    if (changes.isBusy(COMPOSER)) return false
    let isOpen = false
    const open = async () => {
      const owner = messageId
        ? (unified?.owner(messageId) ?? { source, id: messageId })
        : { source: newMessageAccount?.source ?? unified?.defaultSource ?? source, id: '' }
      const chosen = await writableAccount(owner.source)
      const ownerIntent = unified ? inOwnAccount(intent, unified, owner.id) : intent
      const chosenIntent =
        chosen.source === owner.source ? ownerIntent : await forOtherAccount(ownerIntent, owner.source, this.workspace)
      // Senders can be created only while their account is shown by itself.
      const options = { ...chosen.options, identityCreationEnabled: false }
      isOpen = await this.#open(chosenIntent, { source: chosen.source, options })
    }
    await this.workspace.change(COMPOSER, open).catch(() => {})
    return isOpen
  }

  /** Accounts whose sign-in has ended don't respond. So other users don't see what was written there. */
  #reopenInOtherAccount(liveSource: LiveSource): void {
    for (const source of allSources(liveSource)) {
      if (!IN_TAB_DRAFTS.has(source.draftScope)) continue
      const reopen = async () => {
        const options = await source.writingOptions!()
        if (!this.state.intent)
          await this.#open({}, { source, options: { ...options, identityCreationEnabled: false } })
      }
      reopen().catch(() => {})
    }
  }

  /** Returns false if the previous message could not be sent, and is shown instead. */
  async #open(intent: ComposeIntent, chosenAccount?: WritingState['chosenAccount']): Promise<boolean> {
    const source = chosenAccount?.source ?? this.#liveSource
    if (this.state.isHidden && intent.draftId && source && isOpenIn(source, intent.draftId)) {
      // The user wants to change the message that is being sent.
      this.undoPeriod.abort()
      return true
    }
    // The message that is opening may be a quick reply, which would never be sent if another one replaced it.
    if (this.state.isOpening) return false
    if (this.state.isHidden) {
      this.set({ isOpening: true })
      const isSent = await this.sendNow()
      this.set({ isOpening: false })
      if (!isSent) return false
    }
    if (!this.isRunning) return false
    this.set({ intent, chosenAccount })
    this.workspace.navigation.set({ isSidebarOpen: false })
    return true
  }

  async #readOtherSenders(signal: AbortSignal): Promise<OtherSenders[]> {
    const accountScope = this.source?.draftScope
    const requests = (this.#liveSource?.peers ?? [])
      .filter(({ key }) => key !== accountScope)
      .map(async ({ key, name, username, source }): Promise<OtherSenders[]> => {
        const options = await source.writingOptions?.(signal).catch(() => undefined)
        const identities = options?.draftsEnabled ? options.identities : []
        const senders = identities.map(({ id, name, email }) => ({ id, name, email }))
        return senders.length ? [{ key, name, username, identities: senders }] : []
      })
    return (await Promise.all(requests)).flat()
  }
}

function isOpenIn({ draftScope }: LiveSource, id: string): boolean {
  return IN_TAB_DRAFTS.get(draftScope)?.draft.id === id
}
