import { readOnFrom } from '../../jmap/paged-read.ts'
import { allNodes } from '../all-nodes.ts'
import { type FilesJmap, filesChanged } from '../files-jmap.ts'
import { type FoundPage, nameFilter, type PageQuery } from './file-query.ts'

/**
 * The top of what somebody else shares: all whose folder is not shared itself. Mail servers know only the top of the
 * whole account, where a shared inner folder does not lie.
 */
export async function sharedTop(
  files: FilesJmap,
  { query, position = 0, queryState, sort, limit }: PageQuery,
): Promise<FoundPage> {
  const properties = ['parentId']
  const [all, matching] = await Promise.all([
    allNodes(files, { properties, sort }),
    query?.trim() ? allNodes(files, { filter: nameFilter(query), properties, sort }) : undefined,
  ])
  const known = new Set(all.map(({ id }) => id))
  const top = (matching ?? all).filter(({ parentId }) => !known.has(parentId)).map(({ id }) => String(id))
  const page = (start: number) => ({ ids: top.slice(start, start + limit), position: start, total: top.length })
  if (position === 0) return page(0)
  return readOnFrom(
    position,
    queryState ?? '',
    (place) => {
      if (!('anchor' in place) || !top.includes(place.anchor)) throw filesChanged()
      return Promise.resolve(page(top.indexOf(place.anchor) + place.anchorOffset))
    },
    filesChanged,
  )
}
