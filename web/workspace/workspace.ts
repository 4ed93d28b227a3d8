import type { MailSource } from '../api/source.ts'
import type { Environment } from '../lib/environment.ts'
import { errorMessage } from '../lib/error-message.ts'
import { Store } from '../lib/store.ts'
import { Account } from './account.ts'
import { Changes } from './changes.ts'
import { Navigation, type WorkspaceSection } from './navigation.ts'
import { FixableError, Notices } from './notices.ts'
import { Weather } from './weather/weather.ts'
import type { WorkspaceCommands } from './workspace-commands.ts'

/** What mail, contacts, calendar and files of one sign-in share, as small stores. */
export class Workspace {
  readonly environment: Environment
  readonly account: Account
  readonly navigation: Navigation
  readonly changes: Changes
  readonly notices: Notices
  readonly weather: Weather
  readonly commands = new Store<Partial<WorkspaceCommands>>({})

  constructor(source: MailSource, environment: Environment, section?: WorkspaceSection) {
    this.environment = environment
    this.account = new Account(source, environment)
    this.navigation = new Navigation(this.account, environment, section)
    this.changes = new Changes(environment)
    this.notices = new Notices(this.changes, environment)
    this.weather = new Weather(this.account, environment)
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
      const remedy = error instanceof FixableError ? error.fix : null
      this.notices.fail(errorMessage(error, 'The change could not be saved.'), remedy)
      throw error
    }
  }

  start(): () => void {
    const ends = [this.account, this.navigation, this.changes, this.notices, this.weather, this.commands].map((one) =>
      one.start(),
    )
    return () => {
      for (const end of ends) end()
    }
  }
}
