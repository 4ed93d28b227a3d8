import { useEffect, useLayoutEffect, useState } from 'react'
import type { MailSource } from '../api/source.ts'
import { pageEnvironment } from '../lib/environment.ts'
import type { Navigation } from '../workspace/navigation.ts'
import { forgetTakenSection, takenSection } from '../workspace/taken-section.ts'
import { Workspace } from '../workspace/workspace.ts'

/** What the workspaces of a sign-in share. It outlives a new sign-in, which brings another source. */
export function useSharedWorkspace(source: MailSource): Workspace {
  const [workspace] = useState(() => new Workspace(source, pageEnvironment, takenSection()))
  const { account, navigation } = workspace
  // It stood still while nobody was signed in. Nothing may begin again with the sign-in before.
  if (!account.isRunning) account.connect(source)
  useLayoutEffect(() => account.connect(source), [account, source])
  useLayoutEffect(() => markSidebar(navigation), [navigation])
  useEffect(() => {
    if (source.mode === 'live') forgetTakenSection()
  }, [source])
  useEffect(() => workspace.start(), [workspace])
  return workspace
}

/** Tells the style sheets how the sidebar stands. */
function markSidebar(navigation: Navigation): () => void {
  const mark = () => {
    const { isSidebarOpen, sidebarCollapsed } = navigation.state
    document.body.classList.toggle('show-sidebar', isSidebarOpen)
    document.body.classList.toggle('sidebar-collapsed', sidebarCollapsed)
  }
  mark()
  return navigation.subscribe(mark)
}
