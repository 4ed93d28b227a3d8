import type { FilesSource } from '../../api/files-source.ts'
import { readWholeFolder } from './whole-folder.ts'

/** In a longer folder each name is looked for by itself. */
const PAGES_FOR_NAME = 50

/** Which of these names are taken in a folder. */
export async function takenNames(
  source: FilesSource,
  accountId: string,
  parentId: string | null,
  names: string[],
  signal?: AbortSignal,
): Promise<Set<string>> {
  const list = (query: string) => source.list(accountId, { parentId: parentId ?? '', query }, signal)
  const { total, items } = await list('')
  const isShort = total !== null && total <= items.length
  if (isShort) return keysOf(items)
  if (total === null || total < names.length * PAGES_FOR_NAME)
    return keysOf((await readWholeFolder(source, accountId, parentId, signal)).items)
  const taken = new Set<string>()
  for (const name of names) for (const key of keysOf((await list(name)).items)) taken.add(key)
  return taken
}

function keysOf(items: { name: string }[]): Set<string> {
  return new Set(items.map(({ name }) => name.normalize()))
}
