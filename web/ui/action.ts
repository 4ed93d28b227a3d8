import type { ContextMenuAction, ContextMenuGroup } from './context-menu.ts'
import type { IconName } from './Icon.tsx'

/**
 * Something that the user can do, such as a button or a menu item. Each section defines its actions in one table.
 * Toolbars, rows, keyboard shortcuts and context menus all use it, so they may have different labels, but always the
 * same rules.
 *
 * In the local API, an action is a requested change, such as `EventAction`.
 */
export interface Action<Id extends string = string> {
  id: Id
  label: string
  icon: IconName
  /** The group in menus. */
  group: ContextMenuGroup
  /** The keyboard shortcut. */
  key?: string
  allowed: boolean
  /** Whether it is temporarily disabled. */
  disabled?: boolean
  /** Explains why it isn't allowed, if that helps the user. */
  blocked?: string
  run(): void
}

/** Returns the allowed actions as items for a context menu. Mail uses `messageMenuItems`. */
export function menuItems(actions: Action[] | Record<string, Action>): ContextMenuAction[] {
  return Object.values(actions).filter(({ allowed }) => allowed)
}
