import { createContext, useContext } from 'react'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { MailSource } from '../api/source.ts'
import { useStore } from '../lib/use-store.ts'
import type { WorkspaceSection } from './navigation.ts'
import type { Workspace } from './workspace.ts'

export const WorkspaceContext = createContext<Workspace | null>(null)

/** Returns what all sections share. Use `useStore` to read its stores. */
export function useWorkspace(): Workspace {
  const workspace = useContext(WorkspaceContext)
  if (!workspace) throw new Error('Workspace missing')
  return workspace
}

export function useSection(): WorkspaceSection {
  return useStore(useWorkspace().navigation, ({ section }) => section)
}

/** Returns the source of the selected account. */
export function useSource(): MailSource {
  return useStore(useWorkspace().account, ({ source }) => source)
}

export function useWritingOptions(): WritingOptions | undefined {
  return useStore(useWorkspace().account, ({ writingOptions }) => writingOptions)
}

/** Whether there are changes that the mail server hasn't confirmed yet. */
export function useBusy(): boolean {
  return useStore(useWorkspace().changes, ({ pending }) => pending.length > 0)
}
