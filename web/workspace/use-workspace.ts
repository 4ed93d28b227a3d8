import { createContext, useContext } from 'react'
import { useStore } from '../lib/use-store.ts'
import type { WorkspaceSection } from './navigation.ts'
import type { Workspace } from './workspace.ts'

export const WorkspaceContext = createContext<Workspace | null>(null)

/** It stays the same while it is shown; `useStore` follows one of its stores. */
export function useWorkspace(): Workspace {
  const workspace = useContext(WorkspaceContext)
  if (!workspace) throw new Error('Workspace missing')
  return workspace
}

export function useSection(): WorkspaceSection {
  return useStore(useWorkspace().navigation, ({ section }) => section)
}
