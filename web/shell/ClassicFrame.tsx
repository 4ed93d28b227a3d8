/*
 * Lays out the page with a theme bar on top, a sidebar on the left and the current section below a
 * header. The frame reads the section and the account from the workspace and only passes the
 * callbacks on. The mail section gets its own breadcrumb and the search field, while other
 * sections just show their name. The theme bar also publishes the chosen theme on the body
 * element, where style sheets can react to it.
 */
import { type ReactNode, useLayoutEffect } from 'react'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { MailSource } from '../api/source.ts'
import { MailBreadcrumb } from '../mail/MailTitle.tsx'
import { GlobalSearch } from '../mail/search/GlobalSearch.tsx'
import { useBackgroundClick } from '../mail/use-background-click.ts'
import { CLASS } from '../ui/class-names.ts'
import { Icon } from '../ui/Icon.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { useNotificationsEntry } from '../ui/notifications-entry.ts'
import { useSection, useSource, useWorkspace, useWritingOptions } from '../workspace/use-workspace.ts'
import { ClassicSidebar } from './ClassicSidebar.tsx'
import { ComposeButton } from './ComposeButton.tsx'
import { SAMPLE_THEMES, setTheme, useTheme } from './page-theme.ts'
import { SettingsButton } from './SettingsButton.tsx'
import { sectionDetails } from './workspaces.ts'
import './classic-frame.css'

interface ClassicFrameProps {
  /** The navigation of the mail section. */
  sidebar: ReactNode
  /** The sections. */
  children: ReactNode
  /**
   * Without it, the account button in the sidebar shows a notice instead.
   */
  onAccount?: () => void
  /**
   * Passed to the search field, so it has no effect outside the mail section.
   */
  onSearch?: () => void
}

const BACKGROUND_CLASSES = [
  CLASS.app,
  CLASS.workspace,
  CLASS.mailWorkspace,
  CLASS.mailList,
  CLASS.inboxPane,
  CLASS.topBar,
  CLASS.listFooter,
  CLASS.dayLabel,
]

/** The layout that preceded the workbench, still available to users who prefer it. */
export function ClassicFrame({ sidebar, children, onAccount, onSearch }: ClassicFrameProps) {
  const section = useSection()
  const isMail = section === 'mail'
  const accountName = useSource().accountName
  const { navigation } = useWorkspace()
  // Undefined if there is no notifications entry; the menu button then has neither the hint nor
  // the extra class.
  const sharingPending = useNotificationsEntry()?.sharingPending
  // The handlers are attached to the outermost element of the layout, so they also receive events
  // that bubble up from the sidebar and the sections.
  const backgroundHandlers = useBackgroundClick(BACKGROUND_CLASSES)
  return (
    <>
      <ThemeBar />
      <div className={CLASS.app} {...backgroundHandlers}>
        <ClassicSidebar onAccount={onAccount}>{sidebar}</ClassicSidebar>
        <main className={CLASS.workspace}>
          <header className={CLASS.topBar}>
            <IconButton
              name="panel-left"
              label="Show folders"
              description={sharingPending ? 'Sharing updates are waiting in Notifications.' : undefined}
              className={sharingPending ? 'mobile-menu has-sharing-updates' : 'mobile-menu'}
              onClick={() => navigation.toggleSidebar()}
            />
            <p className="breadcrumb">
              <span>{accountName}</span>
              <Icon name="chevron-right" />
              <strong>{isMail ? <MailBreadcrumb /> : sectionDetails(section).name}</strong>
            </p>
            {isMail && <GlobalSearch onOptions={onSearch} />}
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
  const note = connectionNote(useSource(), useWritingOptions())
  // A layout effect runs before the browser paints, so the page doesn't flash in the wrong theme.
  useLayoutEffect(() => {
    document.body.dataset.theme = theme
    // Keeps the theme from outliving this frame, since the body stays when another layout is
    // rendered. When the theme changes, this runs just before the new value is set.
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

/**
 * The first matching case wins, so the note names one ability at most: a connection that allows
 * both organizing mail and drafts reads "Organize mail". Until the options are available, a
 * connected mailbox reads "Read only".
 */
function connectionNote({ mode, membership }: MailSource, options?: WritingOptions): string {
  if (mode === 'demo') return 'Sample mail'
  // Needs both: without a membership, enabled mail actions are ignored and the drafts setting
  // decides.
  if (membership && options?.mailActionsEnabled) return 'Connected · Organize mail'
  return options?.draftsEnabled ? 'Connected · Drafts enabled' : 'Connected · Read only'
}
