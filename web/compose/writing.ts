import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import type { DraftScope } from '../api/draft-scope.ts'
import type { LiveSource } from '../api/source.ts'
import { finishWork } from '../lib/held-work.ts'
import { Store } from '../lib/store.ts'
import type { MailtoFields } from '../safe-html/mailto.ts'
import { reachableSources } from '../workspace/account.ts'
import type { Answer } from '../workspace/hand-overs.ts'
import type { Workspace } from '../workspace/workspace.ts'
import { IN_TAB_DRAFTS } from './in-tab-drafts.ts'

/** What the composer was opened on; a new message when nothing else is named. */
export interface Opening {
  answer?: Answer
  /** The saved draft to go on with. */
  draftId?: string
  fields?: Partial<MailtoFields>
  file?: File
  /** The sender to begin with. */
  identityId?: string
  /** What the composer says first. */
  notice?: string
}

interface WritingState {
  /** Null while nothing is being written. */
  opening: Opening | null
  /** The account that is written in, where it is not the one that is shown. */
  chosen?: { source: LiveSource; options: WritingOptions }
  otherSenders: OtherSenders[]
  /** The message is about to leave and stands in a bar, so that the page can be used. */
  aside: boolean
}

/** The senders of another signed-in mailbox. */
interface OtherSenders {
  key: DraftScope
  name: string
  username: string
  identities: Pick<SenderIdentity, 'id' | 'name' | 'email'>[]
}

const UNAVAILABLE = 'Writing is unavailable for this mailbox.'
const NOT_CONNECTED = 'This mailbox is no longer connected.'
const OPENING = 'composer'

/** What is being written, and in which account. */
export class Writing extends Store<WritingState> {
  readonly workspace: Workspace

  constructor(workspace: Workspace) {
    super({ opening: null, otherSenders: [], aside: false }, workspace.account)
    this.workspace = workspace
    this.#offerHandOvers()
    this.effect(
      () => [this.state.opening !== null && !this.state.aside],
      () => {
        workspace.navigation.set({ composing: this.state.opening !== null && !this.state.aside })
        return undefined
      },
    )
    // What was being written when a sign-in ended is there again with the next one.
    this.effect(
      () => [this.#shown?.draftScope, this.options?.draftsEnabled],
      () => {
        const isLeft = IN_TAB_DRAFTS.has(this.source?.draftScope ?? '')
        if (isLeft && this.options?.draftsEnabled && !this.state.opening) this.set({ opening: {} })
        return undefined
      },
    )
    // While a message is written, the senders of the other mailboxes are offered too.
    this.effect(
      () => [this.#shown, this.state.opening !== null, this.source?.draftScope],
      () => {
        if (this.state.otherSenders.length) this.set({ otherSenders: [] })
        if (!this.state.opening) return undefined
        return this.ask(
          (signal) => this.#readOtherSenders(signal),
          (otherSenders) => otherSenders.length && this.set({ otherSenders }),
          () => {},
        )
      },
    )
  }

  /** The account that is written in. After a new sign-in that is another source of the same account. */
  get source(): LiveSource | undefined {
    const shown = this.#shown
    const { chosen } = this.state
    if (!chosen) return shown?.unified?.defaultSource ?? shown
    const now = shown ? reachableSources(shown) : []
    return now.find(({ draftScope }) => draftScope === chosen.source.draftScope) ?? chosen.source
  }

  get options(): WritingOptions | undefined {
    return this.state.chosen?.options ?? this.workspace.account.state.writingOptions
  }

  close(): void {
    this.set({ opening: null, chosen: undefined, aside: false })
  }

  /** Goes on with the message in another signed-in mailbox. */
  async switchAccount(key: DraftScope, identityId: string, fields: MailtoFields, notice = ''): Promise<void> {
    const peer = this.#shown?.peers?.find((one) => one.key === key)
    if (!peer) throw new Error(NOT_CONNECTED)
    const options = await writingOptionsOf(peer.source)
    if (!options.identities.some(({ id }) => id === identityId)) throw new Error(UNAVAILABLE)
    await this.#open({ identityId, notice, fields }, { source: peer.source, options })
  }

  get #shown(): LiveSource | undefined {
    const { source } = this.workspace.account.state
    return source.mode === 'live' ? source : undefined
  }

  #offerHandOvers(): void {
    const { account, handOvers } = this.workspace
    this.effect(
      () => [this.#shown !== undefined],
      () => {
        if (!this.#shown) return undefined
        handOvers.set({
          writeFrom: (messageId, fields) => this.#openFor(messageId, { fields }),
          answer: (answer) => this.#answer(answer),
          editDraft: (id, source) => this.#editDraft(id, source),
          isLeaving: (id, source) => this.state.aside && source.mode === 'live' && isOpenIn(source, id),
        })
        return () =>
          handOvers.set({ writeFrom: undefined, answer: undefined, editDraft: undefined, isLeaving: undefined })
      },
    )
    this.effect(
      () => [!this.#shown || account.state.writingOptions?.draftsEnabled],
      () => {
        if (this.#shown && !account.state.writingOptions?.draftsEnabled) return undefined
        handOvers.set({
          write: (fields) => this.#openFor(undefined, { fields }),
          writeWithFile: (file, subject, body) => this.#openFor(undefined, { file, fields: { subject, body } }),
        })
        return () => handOvers.set({ write: undefined, writeWithFile: undefined })
      },
    )
  }

  #answer(answer: Answer): void {
    // The account's own copy, with the ids that the account knows.
    this.#openFor(answer.message.id, { answer }, async (source, id) => {
      return { answer: { ...answer, message: await source.message(id) } }
    })
  }

  async #editDraft(draftId: string, source?: LiveSource): Promise<void> {
    if (!source) {
      this.#openFor(draftId, { draftId }, async (_, id) => ({ draftId: id }))
      return
    }
    if (!this.#shown || !reachableSources(this.#shown).includes(source)) throw new Error(NOT_CONNECTED)
    await this.#open({ draftId }, { source, options: await writingOptionsOf(source) })
  }

  /** In the combined inbox the composer writes in the account that owns the message, else in the default one. */
  #openFor(
    messageId: string | undefined,
    opening: Opening,
    openingIn = async (_source: LiveSource, _id: string): Promise<Opening> => opening,
  ): void {
    const { changes } = this.workspace
    const unified = this.#shown?.unified
    if (!unified) {
      this.#open(opening)
      return
    }
    if (changes.isBusy(OPENING)) return
    const open = async () => {
      const { source, id } = messageId ? unified.owner(messageId) : { source: unified.defaultSource, id: '' }
      const options = await writingOptionsOf(source)
      // Senders are managed in an account of its own, not in the combined inbox.
      await this.#open(await openingIn(source, id), { source, options: { ...options, identityCreationEnabled: false } })
    }
    this.workspace.change(OPENING, open).catch(() => {})
  }

  async #open(opening: Opening, chosen?: WritingState['chosen']): Promise<void> {
    if (this.state.aside && !(await finishWork())) return
    if (!this.running) return
    this.set({ opening, chosen })
    this.workspace.navigation.set({ sidebarShown: false })
  }

  async #readOtherSenders(signal: AbortSignal): Promise<OtherSenders[]> {
    const own = this.source?.draftScope
    const asked = (this.#shown?.peers ?? [])
      .filter(({ key }) => key !== own)
      .map(async ({ key, name, username, source }): Promise<OtherSenders[]> => {
        const options = await source.writingOptions?.(signal).catch(() => undefined)
        const identities = options?.draftsEnabled ? options.identities : []
        const senders = identities.map(({ id, name, email }) => ({ id, name, email }))
        return senders.length ? [{ key, name, username, identities: senders }] : []
      })
    return (await Promise.all(asked)).flat()
  }
}

function isOpenIn({ draftScope }: LiveSource, id: string): boolean {
  return IN_TAB_DRAFTS.get(draftScope)?.draft.id === id
}

async function writingOptionsOf(source: LiveSource): Promise<WritingOptions> {
  const options = await source.writingOptions?.()
  if (!options?.draftsEnabled) throw new Error(UNAVAILABLE)
  return options
}
