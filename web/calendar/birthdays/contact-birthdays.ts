/*
 * Holds the user's birthday settings and the list of birthdays that belongs to them. The settings
 * are read from the stored preference at construction. An effect opens the list for the current
 * account while birthdays are enabled, and the calendar source takes the result from `visible`.
 * Changes to settings or birthdays are reported through one callback, with which the calendar
 * reloads.
 */
import type { ContactBirthday } from '../../../shared/contacts/birthdays.ts'
import { objectOf } from '../../../shared/lib/json.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { initialAccount } from '../../api/initial-account.ts'
import { Store } from '../../lib/store.ts'
import { accountPreference } from '../../ui/account-preference.ts'
import { preferenceScope } from '../../workspace/account.ts'
import type { Workspace } from '../../workspace/workspace.ts'
import { BirthdayList } from './birthday-list.ts'

interface BirthdaySettings {
  enabled: boolean
  /** The selected contacts account. Empty for the default one. */
  chosen: string
}

/**
 * Stored data may be missing or malformed, so each field is checked. Anything but `true` means
 * disabled.
 */
const preference = accountPreference('tavro.contact-birthdays.v1', (stored): BirthdaySettings => {
  const { enabled, chosen } = objectOf(stored)
  return { enabled: enabled === true, chosen: typeof chosen === 'string' ? chosen : '' }
})

/** Contact birthdays in the calendar, and the user's settings for them. */
export class ContactBirthdays extends Store<BirthdaySettings> {
  readonly list: BirthdayList
  readonly #workspace: Workspace
  readonly #scope: string
  readonly #onChange: () => void

  constructor(workspace: Workspace, onChange: () => void) {
    // A local variable, because `this` can't be used before `super`, which already needs the
    // scope.
    const scope = preferenceScope(workspace.account.state.source)
    super(preference.read(scope), workspace.account)
    this.#workspace = workspace
    this.#scope = scope
    this.#onChange = onChange
    this.list = new BirthdayList('Refresh the calendar.', onChange)
    // The function returned by `open` is the effect's cleanup. Disabling birthdays or switching
    // accounts thus cancels loading and empties the list.
    this.effect(
      () => [this.state.enabled, this.contacts, this.accountId],
      (enabled, contacts, accountId) =>
        enabled && contacts && accountId ? this.list.open(contacts, accountId) : undefined,
    )
  }

  get contacts(): ContactsSource | undefined {
    return this.#workspace.account.state.source.contacts
  }

  /** The selected account, or the default one if that isn't available. */
  get accountId(): string {
    return initialAccount(this.contacts, this.state.chosen)?.id ?? ''
  }

  /**
   * Undefined removes the virtual calendar. An empty `items` keeps it, for example while the first
   * page is loading.
   */
  get visible(): { accountId: string; items: ContactBirthday[] } | undefined {
    return this.contacts && this.state.enabled ? { accountId: this.accountId, items: this.list.items } : undefined
  }

  /**
   * The settings are saved after `set`, because the complete new state is written, not just the
   * changes.
   */
  update(changes: Partial<BirthdaySettings>): void {
    this.set(changes)
    preference.write(this.#scope, this.state)
    this.#onChange()
  }
}
