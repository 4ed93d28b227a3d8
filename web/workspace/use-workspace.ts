import { createContext, useContext } from 'react'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { MailSource } from '../api/source.ts'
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

/** The source of all that is shown. */
export function useSource(): MailSource {
  return useStore(useWorkspace().account, ({ source }) => source)
}

export function useWritingOptions(): WritingOptions | undefined {
  return useStore(useWorkspace().account, ({ writingOptions }) => writingOptions)
}

/** While the mail server has not confirmed everything that was asked of it. */
export function useBusy(): boolean {
  return useStore(useWorkspace().changes, ({ pending }) => pending.length > 0)
}
