import { useMemo, useSyncExternalStore } from 'react'
import { messageTagKeywords } from '../../../shared/mail/mail-tags.ts'
import type { TagDefinition } from '../../../shared/mail/organising.ts'
import type { MailMessage } from '../../api/message.ts'
import type { LiveSource, MailSource } from '../../api/source.ts'
import { accountSource, accountSources, workspaceScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'
import { TagCatalogStore } from './tag-catalog-store.ts'
import { mergeTagKeywords } from './tag-list.ts'

const SAMPLE_SCOPE = 'sample'
const catalogs = new Map<string, TagCatalogStore>()

/** One for each account, whoever shows its tags. */
function tagCatalogOf(scope: string, source?: LiveSource['tagCatalogSync']): TagCatalogStore {
  const known = catalogs.get(scope)
  if (known && known.source === source) return known
  const catalog = new TagCatalogStore(scope, source)
  catalogs.set(scope, catalog)
  return catalog
}

/** Names the account whose tags a message can carry; without a message, the account of the workspace. */
export function tagScope(source: MailSource, message?: MailMessage): string {
  return message?.origin?.key ?? (workspaceScope(source) || SAMPLE_SCOPE)
}

/** Names the account whose tags are listed: where all inboxes are together, that of the folder that is shown. */
export function useListedTagScope(): string {
  const source = useSource()
  const origin = useMail(({ mailboxes, folder }) => mailboxes.find(({ id }) => id === folder)?.originKey)
  return origin ?? tagScope(source)
}

export interface AccountTags {
  catalog: TagCatalogStore
  state: ReturnType<TagCatalogStore['read']>
  /** With the tags that were only seen on mail. */
  tags: TagDefinition[]
  /** The keywords that loaded mail carries. */
  carried: string[]
}

export function useAccountTags(scope: string): AccountTags {
  const source = useSource()
  const catalog = tagCatalogOf(scope, accountSource(source, scope)?.tagCatalogSync)
  const state = useSyncExternalStore(catalog.subscribe, catalog.read)
  const rows = useMail((mail) => mail.rows)
  const message = useMail((mail) => mail.message)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a message never changes its account
  const carried = useMemo(() => {
    const loaded = message ? [...rows, message] : rows
    const own = loaded.filter((one) => tagScope(source, one) === scope)
    return own.flatMap(({ keywords }) => messageTagKeywords(keywords))
  }, [rows, message, scope])
  const tags = useMemo(() => mergeTagKeywords(state.value, catalog.seenWith(carried)), [catalog, state.value, carried])
  return { catalog, state, tags, carried }
}

/** Gives the tags of a message. The function changes when any of them may have changed. */
export function useTagsFor(): (message: MailMessage) => TagDefinition[] {
  const source = useSource()
  const shown = useMail((mail) => mail.showAllTags)
  const all = useMemo(() => joined(accountSources(source)), [source])
  const definitions = useSyncExternalStore(all.subscribe, all.read)
  return useMemo(
    () => (message) => {
      const carried = shown ? messageTagKeywords(message.keywords) : []
      if (carried.length === 0) return NONE
      const own = message.origin ? definitions.get(message.origin.key) : [...definitions.values()][0]
      return mergeTagKeywords(own ?? [], carried).filter(({ keyword }) => carried.includes(keyword))
    },
    [definitions, shown],
  )
}
const NONE: TagDefinition[] = []

/** The tags of several accounts as one value, which stays the same while none of them changes. */
function joined(sources: LiveSource[]) {
  const all = sources.length
    ? sources.map(({ draftScope, tagCatalogSync }) => tagCatalogOf(draftScope, tagCatalogSync))
    : [tagCatalogOf(SAMPLE_SCOPE)]
  let last = new Map<string, TagDefinition[]>()
  return {
    subscribe(listener: () => void) {
      const ends = all.map((catalog) => catalog.subscribe(listener))
      return () => {
        for (const end of ends) end()
      }
    },
    read() {
      if (all.some(({ scope, read }) => last.get(scope) !== read().value))
        last = new Map(all.map(({ scope, read }) => [scope, read().value]))
      return last
    },
  }
}
