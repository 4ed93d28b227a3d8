import { type ReactNode, useLayoutEffect } from 'react'
import { ComposeButton } from '../mail/ComposeButton.tsx'
import type { MailController } from '../mail/store/record.ts'
import { useMail } from '../mail/use-mail.ts'
import { CLASS } from '../ui/class-names.ts'
import { Icon } from '../ui/Icon.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { useSection, useWorkspace } from '../workspace/use-workspace.ts'
import { ClassicSidebar } from './ClassicSidebar.tsx'
import { GlobalSearch } from './GlobalSearch.tsx'
import { SAMPLE_THEMES, setTheme, useTheme } from './page-theme.ts'
import { SettingsButton } from './SettingsButton.tsx'
import { useGroundClick } from './use-ground-click.ts'

interface ClassicFrameProps {
  /** The navigation of the mail workspace. */
  sidebar: ReactNode
  /** The workspaces. */
  children: ReactNode
  onAccount?: () => void
  onSearch?: () => void
}

const GROUND = [
  CLASS.app,
  CLASS.workspace,
  CLASS.mailWorkspace,
  CLASS.mailList,
  CLASS.inboxPane,
  CLASS.topBar,
  CLASS.listFooter,
  CLASS.dayLabel,
]

/** The frame before the workbench, for those who keep it. */
export function ClassicFrame({ sidebar, children, onAccount, onSearch }: ClassicFrameProps) {
  const inMail = useSection() === 'mail'
  const accountName = useMail((mail) => mail.accountName)
  const place = useMail(placeName)
  const { navigation } = useWorkspace()
  const click = useGroundClick(GROUND)
  return (
    <>
      <ThemeBar />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only empty ground is clicked here */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: Escape does the same */}
      <div className={CLASS.app} onClick={click}>
        <ClassicSidebar onAccount={onAccount}>{sidebar}</ClassicSidebar>
        <main className={CLASS.workspace}>
          <header className={CLASS.topBar}>
            <IconButton
              name="panel-left"
              label="Show folders"
              className="mobile-menu"
              onClick={() => navigation.toggleSidebar()}
            />
            <p className="breadcrumb">
              <span>{accountName}</span>
              <Icon name="chevron-right" />
              <strong>{place}</strong>
            </p>
            {inMail && <GlobalSearch onOptions={onSearch} />}
            <div className="top-actions">
              <ComposeButton placement="header" />
            </div>
          </header>
          {children}
        </main>
      </div>
    </>
  )
}

function ThemeBar() {
  const theme = useTheme()
  const note = useMail(connectionNote)
  useLayoutEffect(() => {
    document.body.dataset.theme = theme
    return () => {
      delete document.body.dataset.theme
    }
  }, [theme])
  return (
    <nav className="studybar" aria-label="Choose theme">
      <span>
        TAVRO <span>/</span> THEMES
      </span>
      {SAMPLE_THEMES.map(({ id, title }, index) => (
        <button
          key={id}
          type="button"
          className={id === theme ? 'active' : ''}
          aria-pressed={id === theme}
          onClick={() => setTheme(id)}
        >
          <span>{index + 1}</span>
          {title}
        </button>
      ))}
      <SettingsButton />
      <small>{note}</small>
    </nav>
  )
}

function placeName({ searching, searchCriteria, searchLocation, folderName }: MailController): string {
  if (!searching) return folderName
  return searchCriteria.mailboxId ? `Search: ${searchLocation}` : 'Search all mail'
}

function connectionNote({ readOnly, organizationEnabled, writingOptions }: MailController): string {
  if (!readOnly) return 'Sample mail'
  if (organizationEnabled) return 'Connected · Organize mail'
  return writingOptions?.draftsEnabled ? 'Connected · Drafts enabled' : 'Connected · Read only'
}
