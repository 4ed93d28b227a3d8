import type { ContextMenuAction, ContextMenuGroup } from './context-menu.ts'
import type { IconName } from './Icon.tsx'

/**
 * Something that the user can do. Each workspace makes its actions in one table, from which its toolbars, bars, rows,
 * keys and the context menu draw: they differ in their words, never in what may be done.
 */
export interface Action<Id extends string = string> {
  id: Id
  label: string
  icon: IconName
  /** Where it stands in a menu. */
  group: ContextMenuGroup
  /** The key that does the same. */
  key?: string
  allowed: boolean
  /** It has to wait. */
  disabled?: boolean
  /** Why it is not allowed, where that helps. */
  blocked?: string
  run(): void
}

/** Menus leave out what is not allowed. */
export function toMenu(actions: Action[] | Record<string, Action>): ContextMenuAction[] {
  return Object.values(actions).filter(({ allowed }) => allowed)
}
