import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { SenderSettingsDialog } from '../compose/sender-settings/SenderSettingsDialog.tsx'
import { useUndoSend } from '../compose/settings/use-undo-send.ts'
import { WritingSettings } from '../compose/settings/WritingSettings.tsx'
import { AccountTemplates } from '../compose/templates/AccountTemplates.tsx'
import { AutomaticReplyDialog, MailBackupDialog, MailRulesDialog } from '../mail/dialogs.ts'
import { FolderDialog } from '../mail/folders/FolderDialog.tsx'
import { FolderSettings } from '../mail/settings/FolderSettings.tsx'
import { PrivacySettings } from '../mail/settings/PrivacySettings.tsx'
import { ReadingSettings } from '../mail/settings/ReadingSettings.tsx'
import { RulesSettings } from '../mail/settings/RulesSettings.tsx'
import { TransferSettings } from '../mail/settings/TransferSettings.tsx'
import { Icon } from '../ui/Icon.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { Modal } from '../ui/Modal.tsx'
import { SettingsBlock } from '../ui/SettingsBlock.tsx'
import { SettingsRow } from '../ui/SettingsRow.tsx'
import type { WorkspaceStyle } from '../ui/workspace-styles.ts'
import { accountSources } from '../workspace/account.ts'
import { useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { AppearanceSettings } from './AppearanceSettings.tsx'
import { DesktopAppSettings, useDesktopApp } from './DesktopAppSettings.tsx'
import { SampleAccountSettings } from './SampleAccountSettings.tsx'
import { useSectionSummaries } from './section-summaries.ts'
import { matchingSections, SETTINGS_SECTIONS, type SectionKey, type SettingsSection } from './settings-sections.ts'
import './settings-dialog.css'

/** What the page around the workspaces adds while somebody is signed in. */
export interface AccountSettings {
  name: string
  panel: ReactNode
  notifications: ReactNode
  /** The dialog opened: what the panel shows may be old. */
  onOpen(): void
}

interface SettingsDialogProps {
  initialSection?: string
  initialDomain?: string
  scopeOverride?: string
  style: WorkspaceStyle
  onStyle(style: WorkspaceStyle): void
  account?: AccountSettings
  onSignIn?(): void
  /** Brings mail in from files, which can go on when the settings are closed. */
  onImport(): void
  onClose(): void
}

/** A dialog that a panel opened above this one. */
interface SubDialog {
  kind: 'sender' | 'add-sender' | 'templates' | 'folder' | 'replies' | 'rules' | 'export'
  folderId?: string
  senderId?: string
}

/** Up to this width the rail and the panel are two steps, as in the style sheet. */
const TWO_STEPS = 700

export function SettingsDialog(props: SettingsDialogProps) {
  const { initialSection, scopeOverride, style, account, onClose } = props
  const [chosen, setChosen] = useState(initialSection ?? 'account')
  const [drilled, setDrilled] = useState(initialSection !== undefined)
  const [opened, setOpened] = useState<SubDialog | null>(null)
  const panel = useRef<HTMLElement>(null)
  const undoSend = useUndoSend()
  const summaries = useSectionSummaries({
    scope: scopeOverride,
    style,
    account: account?.name,
    undoSeconds: undoSend.seconds,
  })
  const source = useSource()
  const [desktop, setDesktop] = useDesktopApp()
  const offered: Partial<Record<SectionKey, boolean>> = {
    rules: source.rules !== undefined || source.automaticReplies !== undefined,
    transfer: accountSources(source).some(({ mailImport, exportScope }) => mailImport ?? exportScope),
    desktop: desktop !== null,
  }
  const named = desktop?.platform === 'win32' ? { label: 'Windows app' } : {}
  const sections = SETTINGS_SECTIONS.filter(({ key }) => offered[key] ?? true).map((section) =>
    section.key === 'desktop' ? { ...section, ...named } : section,
  )
  const shown = sections.find(({ key }) => key === chosen) ?? sections[0]!
  useAccount(account, onClose)

  const choose = (key: SectionKey) => {
    setChosen(key)
    setDrilled(true)
    requestAnimationFrame(() => panel.current?.scrollTo(0, 0))
  }
  const step = useRef(drilled)
  useLayoutEffect(() => {
    if (step.current === drilled) return
    step.current = drilled
    if (window.innerWidth > TWO_STEPS) return
    // What had the focus is hidden now.
    const place = drilled ? '.settings-back' : '.settings-sections > [aria-current="true"]'
    panel.current?.parentElement?.querySelector<HTMLElement>(place)?.focus()
  }, [drilled])
  const leave = () => {
    if (drilled && window.innerWidth <= TWO_STEPS) setDrilled(false)
    else onClose()
  }

  const panels: Record<SectionKey, ReactNode> = {
    account: account?.panel ?? <SampleAccountSettings onSignIn={props.onSignIn} />,
    appearance: <AppearanceSettings style={style} onStyle={props.onStyle} />,
    reading: <ReadingSettings scopeOverride={scopeOverride} />,
    writing: <WritingSettings undoSend={undoSend} onOpen={(kind, senderId) => setOpened({ kind, senderId })} />,
    privacy: <PrivacySettings scopeOverride={scopeOverride} initialDomain={props.initialDomain} />,
    notifications: account?.notifications ?? <NotificationsSignedOut />,
    rules: <RulesSettings onOpen={(kind) => setOpened({ kind })} />,
    folders: <FolderSettings onFolder={(folderId) => setOpened({ kind: 'folder', folderId })} />,
    transfer: <TransferSettings onImport={props.onImport} onExport={() => setOpened({ kind: 'export' })} />,
    desktop: desktop && <DesktopAppSettings info={desktop} onChange={setDesktop} />,
  }
  return (
    <Modal className="tavro-settings" labelledBy="settings-title" onClose={leave}>
      <div className={drilled ? 'settings-shell drilled' : 'settings-shell'}>
        <SectionRail all={sections} shown={shown.key} summaries={summaries} onChoose={choose} onClose={onClose} />
        <section ref={panel} className="settings-panel scroller" aria-labelledby="settings-panel-title">
          <header>
            <IconButton
              name="arrow-left"
              label="All settings"
              className="settings-back"
              onClick={() => setDrilled(false)}
            />
            <span className="settings-head-icon">
              <Icon name={shown.icon} />
            </span>
            <h2 id="settings-panel-title">{shown.label}</h2>
            <IconButton name="x" label="Close settings" className="settings-close" onClick={onClose} />
          </header>
          {panels[shown.key]}
        </section>
      </div>
      {opened && <OpenedDialog {...opened} onClose={() => setOpened(null)} />}
    </Modal>
  )
}

function NotificationsSignedOut() {
  return (
    <SettingsBlock title="This browser" scope="device">
      <SettingsRow
        label="Sign in to use notifications"
        note="Notifications follow the mailboxes you are signed in to on this device."
      />
    </SettingsBlock>
  )
}

function OpenedDialog({ kind, folderId, senderId, onClose }: SubDialog & { onClose(): void }) {
  const { rules, automaticReplies, accountName } = useSource()
  const { account } = useWorkspace()
  /** What is told of the rules may no longer be so. */
  const lookAgain = () => {
    onClose()
    account.reload()
  }
  if (kind === 'folder') return <FolderDialog initialFolder={folderId} onClose={onClose} />
  if (kind === 'rules') return rules && <MailRulesDialog source={rules} onClose={lookAgain} />
  if (kind === 'replies')
    return (
      automaticReplies && (
        <AutomaticReplyDialog source={automaticReplies} accountName={accountName} onClose={lookAgain} />
      )
    )
  if (kind === 'export') return <MailBackupDialog onClose={onClose} />
  if (kind === 'templates') return <AccountTemplates onClose={onClose} />
  return <SenderSettingsDialog senderId={senderId} startAdding={kind === 'add-sender'} onClose={onClose} />
}

interface SectionRailProps {
  all: SettingsSection[]
  shown: SectionKey
  summaries: Record<SectionKey, string>
  onChoose(key: SectionKey): void
  onClose(): void
}

function SectionRail({ all, shown, summaries, onChoose, onClose }: SectionRailProps) {
  const [search, setSearch] = useState('')
  const sections = matchingSections(all, search)
  return (
    <nav className="settings-rail" aria-label="Settings sections">
      <header>
        <h2 id="settings-title">Settings</h2>
        <IconButton name="x" label="Close settings" className="settings-close settings-close-rail" onClick={onClose} />
      </header>
      <div className="settings-search">
        <Icon name="search" />
        <input
          type="search"
          placeholder="Find a setting"
          aria-label="Find a setting"
          maxLength={60}
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
      </div>
      {sections.length > 0 ? (
        <div className="settings-sections">
          {sections.map((section) => (
            <SectionButton
              key={section.key}
              section={section}
              summary={summaries[section.key]}
              current={section.key === shown}
              onChoose={onChoose}
            />
          ))}
        </div>
      ) : (
        <p role="status" className="settings-none">
          No setting matches “{search.trim()}”.
        </p>
      )}
    </nav>
  )
}

interface SectionButtonProps extends Pick<SectionRailProps, 'onChoose'> {
  section: SettingsSection
  summary: string
  current: boolean
}

function SectionButton({ section, summary, current, onChoose }: SectionButtonProps) {
  return (
    <button type="button" aria-current={current} onClick={() => onChoose(section.key)}>
      <span className="settings-section-icon">
        <Icon name={section.icon} />
      </span>
      <span className="settings-section-text">
        <strong>
          {section.label} {section.key === 'desktop' && <span className="settings-tag">App</span>}
        </strong>
        <small>{summary}</small>
      </span>
      <Icon name="chevron-right" />
    </button>
  )
}

/** Whose settings these are: they close when that mailbox is signed out. */
function useAccount(account: AccountSettings | undefined, onClose: () => void): void {
  const opened = useEffectEvent(() => account?.onOpen())
  const left = useEffectEvent(onClose)
  const signedIn = account !== undefined
  const was = useRef(signedIn)
  useEffect(() => void opened(), [])
  useEffect(() => {
    if (was.current && !signedIn) left()
    was.current = signedIn
  }, [signedIn])
}
