import { useEffect, useEffectEvent, useState } from 'react'
import type { ListPage } from './merge-first-page.ts'
import { type Listing, PagedList } from './paged-list.ts'
import { useWorkspace } from './use-workspace.ts'

/**
 * A list for as long as a component shows it; another name shows another list. It looks again when the user or the
 * network comes back. `useStore` follows it.
 */
export function usePagedList<Item extends { id: string }, Page extends ListPage<Item> = ListPage<Item>>(
  listing: Listing<Page>,
  failures: { first: string; more: string },
): PagedList<Item, Page> {
  const { surroundings } = useWorkspace()
  const [list] = useState(() => new PagedList<Item, Page>(surroundings, { failures }))
  const { name } = listing
  const open = useEffectEvent(() => list.open(listing))
  useEffect(() => list.start(), [list])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the name tells whether it is another list
  useEffect(() => {
    open()
    return () => list.close()
  }, [list, name])
  useEffect(() => surroundings.onReturn(() => list.look().catch(() => {})), [surroundings, list])
  return list
}
