import { isObject } from '../../../shared/lib/json.ts'
import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { TagCatalogDocument, TagDefinition } from '../../../shared/mail/organising.ts'
import type { LiveSource } from '../../api/source.ts'
import { type ServerValue, SyncedSetting } from '../../api/synced-setting.ts'
import { LOCAL_TAGS_CHANGED, localTagsKey, readLocalTags, writeLocalTags } from './local-tags.ts'
import { isTagDefinition, MOST_TAGS, pruneTagParents } from './tag-list.ts'

type TagCatalogSource = NonNullable<LiveSource['tagCatalogSync']>

const CHANGED = 'Tag definitions changed. Reload and review them before saving.'

/** How the tags of one account are shown: on all devices where its mail server keeps that, else on this one. */
export class TagCatalogStore extends SyncedSetting<TagDefinition[]> {
  readonly scope: string
  readonly source?: TagCatalogSource
  #seen: readonly string[] = []

  constructor(scope: string, source?: TagCatalogSource) {
    super({
      local: () => readLocalTags(scope),
      localKeys: [localTagsKey(scope)],
      localEvent: LOCAL_TAGS_CHANGED,
      server: source && {
        writable: source.writable,
        read: async (signal) => checked(await source.read(signal)),
        save: async (revision, tags) => checked(await source.save({ revision, tags })),
      },
      words: {
        notRead: 'Tag definitions could not load.',
        notSaved: 'Saving could not be confirmed. Reload before retrying.',
        changed: CHANGED,
      },
    })
    this.scope = scope
    this.source = source
  }

  /** Whether forms may be sent off now. */
  get locked(): boolean {
    const { busy, mode } = this.read()
    return busy || !this.isConfirmed || (mode === 'synced' && !this.writable)
  }

  /** Keywords that mail has carried so far, with these: their tags stay in sight in folders where no mail has them. */
  seenWith(keywords: string[]): readonly string[] {
    const seen = new Set([...this.#seen, ...keywords])
    if (seen.size > this.#seen.length) this.#seen = [...seen]
    return this.#seen
  }

  /** `revision` is that of the list that the user changed. */
  async saveTags(tags: TagDefinition[], revision = this.read().revision): Promise<void> {
    const state = this.read()
    if (state.busy || !this.isConfirmed || state.revision !== revision) throw new Error(CHANGED)
    // The list has them now, but for what was just deleted.
    this.#seen = []
    if (state.mode === 'synced') {
      this.#needWritable()
      await this.save(tags, revision)
    } else if (!writeLocalTags(this.scope, tags)) throw new Error('This device could not save tag definitions.')
  }

  /** Gives the device's tags to the account. */
  async enableSync(tags: TagDefinition[], revision: string): Promise<void> {
    this.#needWritable()
    if (this.read().mode !== 'local') throw new Error('Reload tag definitions before changing sync.')
    await this.save(tags, revision)
  }

  /** The device keeps a copy of what the account had. */
  async disableSync(revision: string): Promise<void> {
    this.#needWritable()
    const { mode, value } = this.read()
    if (mode !== 'synced') throw new Error('Reload tag definitions before changing sync.')
    if (!writeLocalTags(this.scope, value))
      throw new Error('This device could not keep a local copy. Sync remains enabled.')
    await this.save(null, revision)
  }

  #needWritable(): void {
    if (!this.writable) throw new Error('Synced tag changes are unavailable for this account.')
  }
}

function checked(answer: TagCatalogDocument): ServerValue<TagDefinition[]> {
  const { tags, revision } = validateTagCatalog(answer)
  return { value: tags, revision }
}

function validateTagCatalog(answer: unknown): TagCatalogDocument {
  if (!isCatalog(answer)) throw new Error('The server returned invalid tag definitions.')
  const { tags } = answer
  if (tags && pruneTagParents(tags).some(({ parent }, index) => parent !== tags[index]?.parent))
    throw new Error('The server returned an invalid tag hierarchy.')
  return answer
}

function isCatalog(answer: unknown): answer is TagCatalogDocument {
  if (!isObject(answer) || typeof answer.revision !== 'string' || !/^[\da-f]{64}$/.test(answer.revision)) return false
  const { tags } = answer
  if (tags === null) return true
  if (!Array.isArray(tags) || tags.length > MOST_TAGS || !tags.every(isServerTag)) return false
  return new Set(tags.map(({ keyword }) => keyword)).size === tags.length
}

function isServerTag(tag: unknown): tag is TagDefinition {
  if (!isObject(tag) || !isTagDefinition(tag)) return false
  const { hidden, parent } = tag as Partial<Record<keyof TagDefinition, unknown>>
  return (hidden === undefined || typeof hidden === 'boolean') && (parent === undefined || validTagKeyword(parent))
}
