import { COLLECTION_ROLES, type Role } from '../folders/folder-roles.ts'
import type { ListedFolder, Listing } from '../folders/folders.ts'

/** Gmail's names for the labels of its own folders. All others are paths. */
const ROLES = new Map<string, Role>([
  ['\\inbox', 'inbox'],
  ['\\draft', 'drafts'],
  ['\\sent', 'sent'],
  ['\\starred', 'flagged'],
  ['\\important', 'important'],
])

/**
 * Returns all folders that show a message, which was found in one of them. Those that Gmail fills itself come last,
 * because messages can't be restored to Starred and Important. All Mail has nearly every message, so it only counts if
 * the message is in none of the user's folders.
 */
export function foldersWithLabels(
  folder: ListedFolder,
  labels: ReadonlySet<string>,
  { folders }: Listing,
): ListedFolder[] {
  if (folder.role === 'trash' || folder.role === 'junk') return [folder]
  const labelFolders = Array.from(labels).flatMap((label) => {
    const role = ROLES.get(label.toLowerCase())
    return (role ? [...folders.values()].find((each) => each.role === role) : folders.get(label)) ?? []
  })
  const all = [...new Set([folder, ...labelFolders])]
  const collections = all.filter(({ role }) => COLLECTION_ROLES.includes(role))
  const others = all.filter((each) => !collections.includes(each))
  return others.length > 0 ? [...others, ...collections.filter(({ role }) => role !== 'all')] : collections
}
