import type { FilesSource } from '../../api/files-source.ts'
import { readWholeFolder } from './read-whole-folder.ts'

/** If a folder has more items than this for each name, searching for the names is faster than reading it. */
const MIN_ITEMS_PER_NAME = 50

/** Returns names that exist in a folder. These include at least all of the given ones that are in use. */
export async function findExistingNames(
  source: FilesSource,
  accountId: string,
  parentId: string | null,
  names: string[],
  signal?: AbortSignal,
): Promise<Set<string>> {
  const list = (query: string) => source.list(accountId, { parentId: parentId ?? '', query }, signal)
  const { total, items } = await list('')
  const isComplete = total !== null && total <= items.length
  if (isComplete) return normalizedNames(items)
  if (total === null || total < names.length * MIN_ITEMS_PER_NAME)
    return normalizedNames((await readWholeFolder(source, accountId, parentId, signal)).items)
  const existing = new Set<string>()
  for (const name of names) for (const key of normalizedNames((await list(name)).items)) existing.add(key)
  return existing
}

function normalizedNames(items: { name: string }[]): Set<string> {
  return new Set(items.map(({ name }) => name.normalize()))
}
