import { useMemo, useSyncExternalStore } from 'react'
import { messageTagKeywords } from '../../../shared/mail/mail-tags.ts'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import type { MailMessage } from '../../api/message.ts'
import type { LiveSource, MailSource } from '../../api/source.ts'
import { accountSource, accountSources, workspaceScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'
import { TagCatalogStore } from './tag-catalog-store.ts'
import { mergeTagKeywords } from './tag-list.ts'

const SAMPLE_SCOPE = 'sample'
const catalogs = new Map<string, TagCatalogStore>()

/** Returns the account's only store, which everything that shows its tags shares. */
function tagCatalogOf(scope: string, source?: LiveSource['tagCatalogSync']): TagCatalogStore {
  const existing = catalogs.get(scope)
  if (existing && existing.source === source) return existing
  const catalog = new TagCatalogStore(scope, source)
  catalogs.set(scope, catalog)
  return catalog
}

/**
 * Identifies the account that a message belongs to, whose tags it can have. Without a message, it is the default
 * account.
 */
export function tagScope(source: MailSource, message?: MailMessage): string {
  return message?.origin?.key ?? (workspaceScope(source) || SAMPLE_SCOPE)
}

/**
 * Identifies the account whose tags are listed. Where all inboxes are shown together, it is that of the selected
 * folder.
 */
export function useListedTagScope(): string {
  const source = useSource()
  const origin = useMail(({ mailboxes, folder }) => mailboxes.find(({ id }) => id === folder)?.originKey)
  return origin ?? tagScope(source)
}

export interface AccountTags {
  catalog: TagCatalogStore
  state: ReturnType<TagCatalogStore['read']>
  /** Includes tags that have only been seen on messages. */
  tags: TagDefinition[]
  /** The tag keywords of the loaded messages. */
  usedKeywords: string[]
}

export function useAccountTags(scope: string): AccountTags {
  const source = useSource()
  const catalog = tagCatalogOf(scope, accountSource(source, scope)?.tagCatalogSync)
  const state = useSyncExternalStore(catalog.subscribe, catalog.read)
  const rows = useMail((mail) => mail.rows)
  const message = useMail((mail) => mail.message)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a message never changes its account
  const usedKeywords = useMemo(() => {
    const loaded = message ? [...rows, message] : rows
    const accountMessages = loaded.filter((message) => tagScope(source, message) === scope)
    return accountMessages.flatMap(({ keywords }) => messageTagKeywords(keywords))
  }, [rows, message, scope])
  const tags = useMemo(
    () => mergeTagKeywords(state.value, catalog.seenWith(usedKeywords)),
    [catalog, state.value, usedKeywords],
  )
  return { catalog, state, tags, usedKeywords }
}

/**
 * Returns a function that returns a message's tags. The function changes whenever any message's tags may have changed.
 */
export function useTagsFor(): (message: MailMessage) => TagDefinition[] {
  const source = useSource()
  const showTags = useMail((mail) => mail.showAllTags)
  const catalogs = useMemo(() => combineCatalogs(accountSources(source)), [source])
  const definitions = useSyncExternalStore(catalogs.subscribe, catalogs.read)
  return useMemo(
    () => (message) => {
      const keywords = showTags ? messageTagKeywords(message.keywords) : []
      if (keywords.length === 0) return NO_TAGS
      const accountTags = message.origin ? definitions.get(message.origin.key) : [...definitions.values()][0]
      return mergeTagKeywords(accountTags ?? [], keywords).filter(({ keyword }) => keywords.includes(keyword))
    },
    [definitions, showTags],
  )
}
const NO_TAGS: TagDefinition[] = []

/** Combines the tags of several accounts into one value, which stays the same object until one of them changes. */
function combineCatalogs(sources: LiveSource[]) {
  const catalogs = sources.length
    ? sources.map(({ draftScope, tagCatalogSync }) => tagCatalogOf(draftScope, tagCatalogSync))
    : [tagCatalogOf(SAMPLE_SCOPE)]
  let tagsByScope = new Map<string, TagDefinition[]>()
  return {
    subscribe(listener: () => void) {
      const unsubscribes = catalogs.map((catalog) => catalog.subscribe(listener))
      return () => {
        for (const unsubscribe of unsubscribes) unsubscribe()
      }
    },
    read() {
      if (catalogs.some(({ scope, read }) => tagsByScope.get(scope) !== read().value))
        tagsByScope = new Map(catalogs.map(({ scope, read }) => [scope, read().value]))
      return tagsByScope
    },
  }
}
