import type { MailSource } from '../api/source.ts'
import { messageOf } from '../lib/message-of.ts'
import { Store } from '../lib/store.ts'
import type { Surroundings } from '../lib/surroundings.ts'
import { Account } from './account.ts'
import { Changes } from './changes.ts'
import type { HandOvers } from './hand-overs.ts'
import { Navigation, type WorkspaceSection } from './navigation.ts'
import { Notices, Remediable } from './notices.ts'
import { Weather } from './weather/weather.ts'

/** What mail, contacts, calendar and files of one sign-in share, as small stores. */
export class Workspace {
  readonly surroundings: Surroundings
  readonly account: Account
  readonly navigation: Navigation
  readonly changes: Changes
  readonly notices: Notices
  readonly weather: Weather
  readonly handOvers = new Store<Partial<HandOvers>>({})

  constructor(source: MailSource, surroundings: Surroundings, section?: WorkspaceSection) {
    this.surroundings = surroundings
    this.account = new Account(source, surroundings)
    this.navigation = new Navigation(this.account, surroundings, section)
    this.changes = new Changes(surroundings)
    this.notices = new Notices(this.changes, surroundings)
    this.weather = new Weather(this.account, surroundings)
  }

  /** Makes a change of these objects in its turn. What fails is told here and to the caller. */
  change<T>(objects: string | string[], work: () => Promise<T>): Promise<T> {
    return this.attempt(() => this.changes.run(objects, work))
  }

  /** The same for what sees to its turn by itself. */
  async attempt<T>(work: () => Promise<T>): Promise<T> {
    this.notices.clearFailure()
    try {
      return await work()
    } catch (error) {
      const remedy = error instanceof Remediable ? error.remedy : null
      this.notices.fail(messageOf(error, 'The change could not be saved.'), remedy)
      throw error
    }
  }

  start(): () => void {
    const ends = [this.account, this.navigation, this.changes, this.notices, this.weather, this.handOvers].map((one) =>
      one.start(),
    )
    return () => {
      for (const end of ends) end()
    }
  }
}
