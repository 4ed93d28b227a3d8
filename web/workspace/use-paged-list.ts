import { useEffect, useEffectEvent, useState } from 'react'
import type { ListPage } from './merge-first-page.ts'
import { type Listing, PagedList } from './paged-list.ts'
import { useWorkspace } from './use-workspace.ts'

/**
 * Creates a paged list for the lifetime of a component. A listing with another name opens another list. The list is
 * refreshed when the user or the network comes back. Read its state with `useStore`.
 */
export function usePagedList<Item extends { id: string }, Page extends ListPage<Item> = ListPage<Item>>(
  listing: Listing<Page>,
  errorMessages: { first: string; more: string },
): PagedList<Item, Page> {
  const { environment } = useWorkspace()
  const [list] = useState(() => new PagedList<Item, Page>(environment, { errorMessages }))
  const { name } = listing
  const open = useEffectEvent(() => list.open(listing))
  useEffect(() => list.start(), [list])
  // biome-ignore lint/correctness/useExhaustiveDependencies: opens a new list only when the name changes
  useEffect(() => {
    open()
    return () => list.close()
  }, [list, name])
  useEffect(() => environment.onReturn(() => list.refresh().catch(() => {})), [environment, list])
  return list
}
