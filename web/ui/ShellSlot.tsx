import { createContext, type ReactNode, useContext } from 'react'
import { createPortal } from 'react-dom'

/** The elements of the workbench layout in which a section can render its own controls. */
export interface ShellSlots {
  navigation: Element | null
  tools: Element | null
  /** The primary action is shown in the navigation column and in the page header. */
  actions: [Element | null, Element | null]
  closeNavigation(): void
}

export const ShellSlotsContext = createContext<ShellSlots | null>(null)

export function useShellSlots(): ShellSlots | null {
  return useContext(ShellSlotsContext)
}

interface ShellSlotProps {
  area: 'navigation' | 'tools' | 'action'
  active?: boolean
  children: ReactNode
}

/** Renders its children into a slot of the workbench layout. In other layouts they are rendered in place. */
export function ShellSlot({ area, active = true, children }: ShellSlotProps) {
  const slots = useShellSlots()
  if (!slots) return children
  if (!active) return null
  const elements = area === 'action' ? slots.actions : [slots[area]]
  return elements.map((element, index) => element && createPortal(children, element, `${area}-${index}`))
}
