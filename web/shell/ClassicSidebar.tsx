/*
 * Stacks the account header, the navigation that the caller passes in, and a row of buttons for
 * switching sections. The current section isn't kept here: a click asks the workspace to show
 * another one, and the highlighted button follows from what the workspace reports. Collapsing the
 * sidebar goes through the same navigation object.
 */
import type { ReactNode } from 'react'
import { Avatar } from '../ui/Avatar.tsx'
import { BrandLockup } from '../ui/BrandLockup.tsx'
import { CLASS } from '../ui/class-names.ts'
import { Icon } from '../ui/Icon.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { useOpenSettings } from '../ui/open-settings.ts'
import { useSection, useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { ComposeButton } from './ComposeButton.tsx'
import { useSectionFocus } from './use-section-focus.ts'
import { WORKSPACES } from './workspaces.ts'

interface ClassicSidebarProps {
  /** Undefined in the sample mailbox. */
  onAccount?(): void
  /** The navigation of the mail section. */
  children: ReactNode
}

/** The left column of the classic frame. */
export function ClassicSidebar({ onAccount, children }: ClassicSidebarProps) {
  // The order is also that of the Tab key: account and compose button first, then the folders or
  // whatever was passed in, then the sections.
  return (
    <aside className={CLASS.sidebar} aria-label="Mailbox navigation">
      <SidebarHeader onAccount={onAccount} />
      {children}
      <SectionNavigation />
    </aside>
  )
}

function SidebarHeader({ onAccount }: Pick<ClassicSidebarProps, 'onAccount'>) {
  const { accountName, username } = useSource()
  // `notices` is only needed without `onAccount`: the account button then explains itself with a
  // notice rather than doing nothing.
  const { navigation, notices } = useWorkspace()
  return (
    <>
      <header>
        <BrandLockup />
        <IconButton name="panel-left-close" label="Collapse folders" onClick={() => navigation.collapseSidebar()} />
      </header>
      <button
        type="button"
        className="account-control"
        onClick={onAccount ?? (() => notices.notify('Personal sample mailbox.'))}
      >
        <span className="account-action-label">Manage account:</span>
        <Avatar name={accountName} className="self">
          {accountName.charAt(0).toUpperCase()}
        </Avatar>
        <strong title={accountName}>{accountName}</strong>
        <small title={username}>{username}</small>
        <Icon name="chevrons-up-down" />
      </button>
      <ComposeButton placement="sidebar" />
    </>
  )
}

function SectionNavigation() {
  const section = useSection()
  // Attached only to the button of the current section. When the section changes, React moves the
  // ref to the other button before the effects of this component run.
  const currentButton = useSectionFocus()
  const { navigation } = useWorkspace()
  // Without a function to open them, the settings button is left out. Settings aren't a section,
  // so that button is never marked as the current page.
  const openSettings = useOpenSettings()
  return (
    <nav className={CLASS.appNavigation} aria-label="Applications">
      {WORKSPACES.map(({ id, name, icon }) => (
        <button
          key={id}
          ref={id === section ? currentButton : undefined}
          type="button"
          aria-label={name}
          title={name}
          aria-current={id === section ? 'page' : undefined}
          onClick={() => navigation.show(id)}
        >
          <Icon name={icon} />
        </button>
      ))}
      {openSettings && (
        <button type="button" aria-label="Settings" title="Settings" onClick={() => openSettings()}>
          <Icon name="settings-2" />
        </button>
      )}
    </nav>
  )
}
