import type { DraftScope } from '../api/draft-scope.ts'
import type { Environment } from '../lib/environment.ts'
import { Store } from '../lib/store.ts'
import { type NavigationMemory, openNavigationMemory } from '../ui/navigation-memory.ts'
import { type Account, currentScope } from './account.ts'

export type WorkspaceSection = 'mail' | 'contacts' | 'calendar' | 'files'

interface NavigationState {
  section: WorkspaceSection
  /** In a narrow window the sidebar lies over the list. */
  sidebarShown: boolean
  sidebarCollapsed: boolean
  /** A message is being written above the workspace. */
  composing: boolean
  /** Where a message was scheduled last: "Scheduled" opens on that account. */
  scheduledIn?: DraftScope
}

type Saved = Pick<NavigationState, 'section' | 'sidebarCollapsed'>

/** Which workspace is shown, and the sidebar beside it. */
export class Navigation extends Store<NavigationState> {
  readonly #environment: Environment
  #memory: NavigationMemory<Saved>

  constructor(account: Account, environment: Environment, section?: WorkspaceSection) {
    const open = () => openNavigationMemory<Saved>(currentScope(account.state.source), 'navigation')
    const memory = open()
    const { saved } = memory
    const sidebarCollapsed = saved?.sidebarCollapsed ?? false
    super(
      { section: section ?? saved?.section ?? 'mail', sidebarShown: false, sidebarCollapsed, composing: false },
      account,
    )
    this.#environment = environment
    this.#memory = memory
    this.effect(
      () => [account.state.source],
      () => {
        // What was remembered of the mailbox ended with its sign-in.
        this.#memory = open()
      },
    )
    this.effect(
      () => [this.#memory, this.state.section, this.state.sidebarCollapsed],
      (memory, section, sidebarCollapsed) => memory.save({ section, sidebarCollapsed }),
    )
  }

  show(section: WorkspaceSection): void {
    this.set({ section, sidebarShown: false })
  }

  toggleSidebar(): void {
    const { sidebarShown, sidebarCollapsed } = this.state
    this.set(
      this.#environment.isNarrow()
        ? { sidebarCollapsed: false, sidebarShown: !sidebarShown }
        : { sidebarCollapsed: !sidebarCollapsed },
    )
  }

  collapseSidebar(): void {
    this.set(
      this.#environment.isNarrow() ? { sidebarShown: false } : { sidebarCollapsed: !this.state.sidebarCollapsed },
    )
  }
}
