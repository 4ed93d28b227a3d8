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

/**
 * What all sections of the page share: the selected account, the navigation, the notices and so on. The sections are
 * mail, calendar, contacts and files (`WorkspaceSection`). Switching to another mailbox creates a new workspace.
 */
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

  /** Changes these objects after all earlier changes. Errors are shown in a notice and also thrown. */
  change<T>(objects: string | string[], work: () => Promise<T>): Promise<T> {
    return this.attempt(() => this.changes.run(objects, work))
  }

  /** Does the same for changes that manage their own order. */
  async attempt<T>(work: () => Promise<T>): Promise<T> {
    this.notices.clearError()
    try {
      return await work()
    } catch (error) {
      const fix = error instanceof FixableError ? error.fix : null
      this.notices.showError(errorMessage(error, 'The change could not be saved.'), fix)
      throw error
    }
  }

  start(): () => void {
    const stopFunctions = [this.account, this.navigation, this.changes, this.notices, this.weather, this.commands].map(
      (store) => store.start(),
    )
    return () => {
      for (const stop of stopFunctions) stop()
    }
  }
}
