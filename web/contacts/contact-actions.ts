import type { ContactSummary } from '../../shared/contacts.ts'
import type { Action } from '../ui/action.ts'
import type { ContextMenuAction } from '../ui/context-menu.ts'
import type { Contacts } from './contacts-store.ts'

type ContactActionId = 'write'

const ADDRESS = /^[^\s<>@,;]+@[^\s<>@,;]+$/

/** What can be done with a contact: its pane and its row offer the same. */
export function contactActions(
  contacts: Contacts,
  contact: ContactSummary,
): Record<ContactActionId, Action<ContactActionId>> {
  const { write } = contacts.workspace.handOvers.state
  const address = contact.emails.find((email) => ADDRESS.test(email.address))?.address
  return {
    write: {
      id: 'write',
      label: 'Write email',
      icon: 'mail',
      group: 'communicate',
      allowed: address !== undefined && write !== undefined,
      blocked: write ? undefined : 'Draft writing is not enabled for this connection',
      run: () => write?.({ to: address }),
    },
  }
}

/** Menus leave out what is not allowed. */
export function menuOf(actions: Record<string, Action>): ContextMenuAction[] {
  return Object.values(actions).filter(({ allowed }) => allowed)
}
