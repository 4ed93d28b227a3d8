import type { ContactBirthday } from '../../../shared/contacts/birthdays.ts'
import { accountToShow } from '../../api/account-to-show.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { Store } from '../../lib/store.ts'
import { openNavigationMemory } from '../../ui/navigation-memory.ts'
import type { Workspace } from '../../workspace/workspace.ts'
import { BirthdayList } from './birthday-list.ts'

interface BirthdayChoice {
  enabled: boolean
  /** Of the contacts; empty until one was chosen. */
  chosen: string
}

/** The birthdays that the user wants to see in the calendar. */
export class ContactBirthdays extends Store<BirthdayChoice> {
  readonly list: BirthdayList
  readonly #workspace: Workspace
  readonly #onChange: () => void

  constructor(workspace: Workspace, scope: string, onChange: () => void) {
    const memory = openNavigationMemory<BirthdayChoice>(scope, 'calendar-birthdays')
    super(memory.saved ?? { enabled: false, chosen: '' }, workspace.account)
    this.#workspace = workspace
    this.#onChange = onChange
    this.list = new BirthdayList('Refresh the calendar.', onChange)
    this.effect(
      () => [this.state.enabled, this.accountId],
      () => {
        memory.save({ enabled: this.state.enabled, chosen: this.accountId })
        return undefined
      },
    )
    this.effect(
      () => [this.contacts, this.state.enabled, this.accountId],
      () => {
        const { contacts, accountId } = this
        return contacts && accountId && this.state.enabled ? this.list.open(contacts, accountId) : undefined
      },
    )
  }

  get contacts(): ContactsSource | undefined {
    return this.#workspace.account.state.source.contacts
  }

  /** The chosen account, while it is there. */
  get accountId(): string {
    return accountToShow(this.contacts, this.state.chosen)?.id ?? ''
  }

  get shown(): { accountId: string; items: ContactBirthday[] } | undefined {
    return this.contacts && this.state.enabled ? { accountId: this.accountId, items: this.list.items } : undefined
  }

  show(choice: Partial<BirthdayChoice>): void {
    this.set(choice)
    this.#onChange()
  }
}
