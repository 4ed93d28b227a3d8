import { useEffect, useLayoutEffect, useState } from 'react'
import type { MailSource } from '../api/source.ts'
import { pageEnvironment } from '../lib/environment.ts'
import type { Navigation } from '../workspace/navigation.ts'
import { forgetTakenSection, takenSection } from '../workspace/taken-section.ts'
import { Workspace } from '../workspace/workspace.ts'

/**
 * Creates the workspace, which all sections share. It is kept when the user signs in again, although that creates
 * another source.
 */
export function useSharedWorkspace(source: MailSource): Workspace {
  const [workspace] = useState(() => new Workspace(source, pageEnvironment, takenSection()))
  const { account, navigation } = workspace
  // The account was stopped while no user was signed in. It must not start again with the previous session.
  if (!account.isRunning) account.connect(source)
  useLayoutEffect(() => account.connect(source), [account, source])
  useLayoutEffect(() => syncSidebarClasses(navigation), [navigation])
  useEffect(() => {
    if (source.mode === 'live') forgetTakenSection()
  }, [source])
  useEffect(() => workspace.start(), [workspace])
  return workspace
}

/** Sets body classes for the style sheets according to the state of the sidebar. */
function syncSidebarClasses(navigation: Navigation): () => void {
  const update = () => {
    const { isSidebarOpen, sidebarCollapsed } = navigation.state
    document.body.classList.toggle('show-sidebar', isSidebarOpen)
    document.body.classList.toggle('sidebar-collapsed', sidebarCollapsed)
  }
  update()
  return navigation.subscribe(update)
}
