import type { DraftScope } from '../api/draft-scope.ts'
import { Store } from '../lib/store.ts'
import type { Surroundings } from '../lib/surroundings.ts'
import { type NavigationMemory, openNavigationMemory } from '../ui/navigation-memory.ts'
import { type Account, shownScope } from './account.ts'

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
  readonly #surroundings: Surroundings
  #memory: NavigationMemory<Saved>

  constructor(account: Account, surroundings: Surroundings, section?: WorkspaceSection) {
    const open = () => openNavigationMemory<Saved>(shownScope(account.state.source), 'navigation')
    const memory = open()
    const { saved } = memory
    const sidebarCollapsed = saved?.sidebarCollapsed ?? false
    super(
      { section: section ?? saved?.section ?? 'mail', sidebarShown: false, sidebarCollapsed, composing: false },
      account,
    )
    this.#surroundings = surroundings
    this.#memory = memory
    this.effect(
      () => [account.state.source],
      () => {
        // What was remembered of the mailbox ended with its sign-in.
        this.#memory = open()
        return undefined
      },
    )
    this.effect(
      () => [this.#memory, this.state.section, this.state.sidebarCollapsed],
      () => {
        const { section, sidebarCollapsed } = this.state
        this.#memory.save({ section, sidebarCollapsed })
        return undefined
      },
    )
  }

  show(section: WorkspaceSection): void {
    this.set({ section, sidebarShown: false })
  }

  toggleSidebar(): void {
    const { sidebarShown, sidebarCollapsed } = this.state
    this.set(
      this.#surroundings.narrow()
        ? { sidebarCollapsed: false, sidebarShown: !sidebarShown }
        : { sidebarCollapsed: !sidebarCollapsed },
    )
  }

  collapseSidebar(): void {
    this.set(this.#surroundings.narrow() ? { sidebarShown: false } : { sidebarCollapsed: !this.state.sidebarCollapsed })
  }
}
