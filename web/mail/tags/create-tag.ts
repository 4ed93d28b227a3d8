import { createTagDefinition, setTagParent, tagNamed } from './tag-list.ts'
import type { AccountTags } from './use-tags.ts'

/**
 * Sees to it that the sidebar has a tag of that name, and gives its keyword. One that is there keeps its look; one that
 * was deleted, or only seen on mail, gets the new one.
 */
export async function createTag(
  { catalog, state, tags }: AccountTags,
  name: string,
  color: string,
  parent?: string,
): Promise<string> {
  const created = createTagDefinition(name, color)
  const known = tagNamed(tags, created.name)
  const { keyword } = known ?? created
  if (known && !known.hidden && state.value.some((tag) => tag.keyword === keyword)) return keyword
  const others = tags.filter((tag) => tag !== known)
  await catalog.saveTags(setTagParent([...others, { ...created, keyword }], keyword, parent))
  return keyword
}
