import type { DraftScope } from '../api/draft-scope.ts'
import type { Environment } from '../lib/environment.ts'
import { Store } from '../lib/store.ts'
import { type NavigationMemory, openNavigationMemory } from '../ui/navigation-memory.ts'
import { type Account, currentScope } from './account.ts'

/**
 * One of the parts of the page between which the user switches. All of them share one `Workspace`. The visible content
 * of a section is a component such as `CalendarWorkspace`.
 */
export type WorkspaceSection = 'mail' | 'contacts' | 'calendar' | 'files'

interface NavigationState {
  section: WorkspaceSection
  /** Whether the sidebar is open in a narrow window, where it covers the list. */
  isSidebarOpen: boolean
  sidebarCollapsed: boolean
  /** Whether the composer covers the workspace. */
  isComposing: boolean
  /** The saved draft that the composer was closed with. Each time it was saved, it got a new id. */
  savedDraft?: { scope: DraftScope; id: string; openedId?: string }
  /** In the combined inbox, the account whose folder is open. New messages are written there. */
  openAccount?: DraftScope
  /** The account that the last message was scheduled in. The "Scheduled" view opens with it. */
  lastScheduledAccount?: DraftScope
}

type SavedNavigation = Pick<NavigationState, 'section' | 'sidebarCollapsed'>

/** The selected section and the state of the sidebar. */
export class Navigation extends Store<NavigationState> {
  readonly #environment: Environment
  #memory: NavigationMemory<SavedNavigation>

  constructor(account: Account, environment: Environment, section?: WorkspaceSection) {
    const openMemory = () => openNavigationMemory<SavedNavigation>(currentScope(account.state.source), 'navigation')
    const memory = openMemory()
    const { saved } = memory
    const sidebarCollapsed = saved?.sidebarCollapsed ?? false
    super(
      { section: section ?? saved?.section ?? 'mail', isSidebarOpen: false, sidebarCollapsed, isComposing: false },
      account,
    )
    this.#environment = environment
    this.#memory = memory
    this.effect(
      () => [account.state.source],
      () => {
        // Signing out has removed the memory, so it has to be opened again after the next sign-in.
        this.#memory = openMemory()
      },
    )
    this.effect(
      () => [this.#memory, this.state.section, this.state.sidebarCollapsed],
      (memory, section, sidebarCollapsed) => memory.save({ section, sidebarCollapsed }),
    )
  }

  show(section: WorkspaceSection): void {
    this.set({ section, isSidebarOpen: false })
  }

  toggleSidebar(): void {
    const { isSidebarOpen, sidebarCollapsed } = this.state
    this.set(
      this.#environment.isNarrow()
        ? { sidebarCollapsed: false, isSidebarOpen: !isSidebarOpen }
        : { sidebarCollapsed: !sidebarCollapsed },
    )
  }

  collapseSidebar(): void {
    this.set(
      this.#environment.isNarrow() ? { isSidebarOpen: false } : { sidebarCollapsed: !this.state.sidebarCollapsed },
    )
  }
}
