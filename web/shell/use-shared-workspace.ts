import { useEffect, useLayoutEffect, useState } from 'react'
import type { MailSource } from '../api/source.ts'
import { pageSurroundings } from '../lib/surroundings.ts'
import { useStore } from '../lib/use-store.ts'
import { useHeldWork } from '../ui/use-held-work.ts'
import type { Navigation } from '../workspace/navigation.ts'
import { forgetTakenSection, takenSection } from '../workspace/taken-section.ts'
import { Workspace } from '../workspace/workspace.ts'

/** What the workspaces of a sign-in share. It outlives a new sign-in, which brings another source. */
export function useSharedWorkspace(source: MailSource): Workspace {
  const [workspace] = useState(() => new Workspace(source, pageSurroundings, takenSection()))
  const { account, changes, navigation } = workspace
  useLayoutEffect(() => account.connect(source), [account, source])
  useLayoutEffect(() => markSidebar(navigation), [navigation])
  useEffect(() => {
    if (source.mode === 'live') forgetTakenSection()
  }, [source])
  useEffect(() => workspace.start(), [workspace])
  // They were shown as done, and would be lost.
  useHeldWork(useStore(changes, ({ pending }) => pending.length > 0))
  return workspace
}

/** Tells the style sheets how the sidebar stands. */
function markSidebar(navigation: Navigation): () => void {
  const mark = () => {
    const { sidebarShown, sidebarCollapsed } = navigation.state
    document.body.classList.toggle('show-sidebar', sidebarShown)
    document.body.classList.toggle('sidebar-collapsed', sidebarCollapsed)
  }
  mark()
  return navigation.subscribe(mark)
}
