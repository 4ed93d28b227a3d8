import { isObject } from '../../../shared/lib/json.ts'
import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { TagCatalogDocument, TagDefinition } from '../../../shared/mail/organizing.ts'
import type { LiveSource } from '../../api/source.ts'
import { type ServerValue, SyncedSetting } from '../../api/synced-setting.ts'
import { LOCAL_TAGS_CHANGED, localTagsKey, readLocalTags, writeLocalTags } from './local-tags.ts'
import { isTagDefinition, MAX_TAGS, pruneTagParents } from './tag-list.ts'

type TagCatalogSource = NonNullable<LiveSource['tagCatalogSync']>

const CHANGED = 'Tag definitions changed. Reload and review them before saving.'

/**
 * Names, colors and order of an account's tags. They are stored on the mail server, for all devices, if it supports
 * that and the user has turned it on, otherwise on this device.
 */
export class TagCatalogStore extends SyncedSetting<TagDefinition[]> {
  readonly scope: string
  readonly source?: TagCatalogSource
  #seenKeywords: readonly string[] = []

  constructor(scope: string, source?: TagCatalogSource) {
    super({
      local: () => readLocalTags(scope),
      localKeys: [localTagsKey(scope)],
      localEvent: LOCAL_TAGS_CHANGED,
      server: source && {
        writable: source.writable,
        read: async (signal) => toServerValue(await source.read(signal)),
        save: async (revision, tags) => toServerValue(await source.save({ revision, tags })),
      },
      messages: {
        notRead: 'Tag definitions could not load.',
        notSaved: 'Saving could not be confirmed. Reload before retrying.',
        changed: CHANGED,
      },
    })
    this.scope = scope
    this.source = source
  }

  /** Whether forms must not be submitted right now. */
  get locked(): boolean {
    const { busy, mode } = this.read()
    return busy || !this.isConfirmed || (mode === 'synced' && !this.writable)
  }

  /**
   * Adds `keywords` to those seen on messages so far and returns them all, so that their tags stay listed in folders
   * where no message has them.
   */
  seenWith(keywords: string[]): readonly string[] {
    const seen = new Set([...this.#seenKeywords, ...keywords])
    if (seen.size > this.#seenKeywords.length) this.#seenKeywords = [...seen]
    return this.#seenKeywords
  }

  /** `revision` is that of the list the user has edited. */
  async saveTags(tags: TagDefinition[], revision = this.read().revision): Promise<void> {
    const state = this.read()
    if (state.busy || !this.isConfirmed || state.revision !== revision) throw new Error(CHANGED)
    // The saved list contains them now, except the tag that was just deleted.
    this.#seenKeywords = []
    if (state.mode === 'synced') {
      this.#assertWritable()
      await this.save(tags, revision)
    } else if (!writeLocalTags(this.scope, tags)) throw new Error('This device could not save tag definitions.')
  }

  /** Stores the tags on the mail server, for all devices. */
  async enableSync(tags: TagDefinition[], revision: string): Promise<void> {
    this.#assertWritable()
    if (this.read().mode !== 'local') throw new Error('Reload tag definitions before changing sync.')
    await this.save(tags, revision)
  }

  /** Deletes the tags from the mail server. This device keeps a copy. */
  async disableSync(revision: string): Promise<void> {
    this.#assertWritable()
    const { mode, value } = this.read()
    if (mode !== 'synced') throw new Error('Reload tag definitions before changing sync.')
    if (!writeLocalTags(this.scope, value))
      throw new Error('This device could not keep a local copy. Sync remains enabled.')
    await this.save(null, revision)
  }

  #assertWritable(): void {
    if (!this.writable) throw new Error('Synced tag changes are unavailable for this account.')
  }
}

function toServerValue(response: TagCatalogDocument): ServerValue<TagDefinition[]> {
  const { tags, revision } = validateTagCatalog(response)
  return { value: tags, revision }
}

function validateTagCatalog(response: unknown): TagCatalogDocument {
  if (!isCatalog(response)) throw new Error('The server returned invalid tag definitions.')
  const { tags } = response
  if (tags && pruneTagParents(tags).some(({ parent }, index) => parent !== tags[index]?.parent))
    throw new Error('The server returned an invalid tag hierarchy.')
  return response
}

function isCatalog(response: unknown): response is TagCatalogDocument {
  if (!isObject(response) || typeof response.revision !== 'string' || !/^[\da-f]{64}$/.test(response.revision))
    return false
  const { tags } = response
  if (tags === null) return true
  if (!Array.isArray(tags) || tags.length > MAX_TAGS || !tags.every(isServerTag)) return false
  return new Set(tags.map(({ keyword }) => keyword)).size === tags.length
}

function isServerTag(tag: unknown): tag is TagDefinition {
  if (!isObject(tag) || !isTagDefinition(tag)) return false
  const { hidden, parent } = tag as Partial<Record<keyof TagDefinition, unknown>>
  return (hidden === undefined || typeof hidden === 'boolean') && (parent === undefined || validTagKeyword(parent))
}
