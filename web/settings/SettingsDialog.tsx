/*
 * Builds the settings dialog: a searchable list of sections beside the panel of the chosen one,
 * with further dialogs opened on top. SettingsDialog holds the selected section, the open state of
 * the panel and the sub-dialog, and hands callbacks to the panels to change them. On narrow
 * windows, the list and the panel become two steps, which affects focus, the back button and what
 * closing does. Sections that the current accounts or device don't support are left out before the
 * list and the panel are chosen.
 */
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
import { useCloseLayerOnBack } from '../ui/use-close-on-back.ts'
import type { WorkspaceStyle } from '../ui/workspace-styles.ts'
import { accountSources } from '../workspace/account.ts'
import { useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { AppearanceSettings } from './AppearanceSettings.tsx'
import { DesktopAppSettings, useDesktopApp } from './DesktopAppSettings.tsx'
import { SampleAccountSettings } from './SampleAccountSettings.tsx'
import { useSectionSummaries } from './section-summaries.ts'
import { matchingSections, SETTINGS_SECTIONS, type SectionKey, type SettingsSection } from './settings-sections.ts'
import './settings-dialog.css'

/** The sections that are provided by the app while a mailbox is signed in. */
export interface AccountSettings {
  name: string
  panel: ReactNode
  notifications: ReactNode
  /** Called when the dialog opens, so that the panel's data can be refreshed. */
  onOpen(): void
}

interface SettingsDialogProps {
  /**
   * Any string is accepted. A key that matches no available section shows the first one.
   */
  initialSection?: string
  initialDomain?: string
  scopeOverride?: string
  style: WorkspaceStyle
  onStyle(style: WorkspaceStyle): void
  account?: AccountSettings
  onSignIn?(): void
  /** Opens the mail import. It isn't part of this dialog, because an import continues after the settings are closed. */
  onImport(): void
  onClose(): void
}

/** A dialog on top of this one, opened from a panel. */
interface SubDialog {
  /**
   * folderId goes with "folder", and senderId comes from the writing panel. "sender" and
   * "add-sender" open the same dialog, which starts differently.
   */
  kind: 'sender' | 'add-sender' | 'templates' | 'folder' | 'replies' | 'rules' | 'export'
  folderId?: string
  senderId?: string
}

/** Up to this width, the section list and the panel are shown one at a time. Matches settings-dialog.css. */
const TWO_STEP_MAX_WIDTH = 700

export function SettingsDialog(props: SettingsDialogProps) {
  const { initialSection, scopeOverride, style, account, onClose } = props
  const [selectedKey, setSelectedKey] = useState(initialSection ?? 'account')
  // On a narrow window, the dialog starts with the list unless the caller asked for a section.
  const [isPanelOpen, setPanelOpen] = useState(initialSection !== undefined)
  // Holds one sub-dialog at a time. It is rendered inside the modal, so the settings stay mounted
  // below it and are still there when it closes.
  const [subDialog, setSubDialog] = useState<SubDialog | null>(null)
  const panel = useRef<HTMLElement>(null)
  // Called here instead of in the writing panel, so that the summary in the list and the panel
  // work with the same value.
  const undoSend = useUndoSend()
  const summaries = useSectionSummaries({
    scope: scopeOverride,
    style,
    account: account?.name,
    undoSeconds: undoSend.seconds,
  })
  const source = useSource()
  // The state lives here, so changes made in the desktop panel are kept when another section is
  // chosen and that panel unmounts.
  const [desktop, setDesktop] = useDesktopApp()
  // Lists just the sections that may be missing; the filter below treats any other key as
  // available. One account with either feature is enough: without rules but with automatic
  // replies, the rules section is shown.
  const availability: Partial<Record<SectionKey, boolean>> = {
    rules: accountSources(source).some(({ rules, automaticReplies }) => rules ?? automaticReplies),
    transfer: accountSources(source).some(({ mailImport, exportScope }) => mailImport ?? exportScope),
    desktop: desktop !== null,
  }
  const labelOverride = desktop?.platform === 'win32' ? { label: 'Windows app' } : {}
  const sections = SETTINGS_SECTIONS.filter(({ key }) => availability[key] ?? true).map((section) =>
    section.key === 'desktop' ? { ...section, ...labelOverride } : section,
  )
  // The selected key can be unavailable for a while. With "desktop" as the initial section, the
  // first section is shown until the app has answered. The key is kept, so the desktop panel then
  // appears by itself.
  const current = sections.find(({ key }) => key === selectedKey) ?? sections[0]!
  useAccountLifecycle(account, onClose)

  // The scrolling element is the same for all sections and would keep the position of the previous
  // one. Waiting for the next frame gives React time to render the new section first.
  const selectSection = (key: SectionKey) => {
    setSelectedKey(key)
    setPanelOpen(true)
    requestAnimationFrame(() => panel.current?.scrollTo(0, 0))
  }
  const showMailboxes = () => selectSection('account')
  // Remembers the last handled value, so that the effect does nothing when the dialog mounts and
  // moves the focus only after a real change.
  const wasPanelOpen = useRef(isPanelOpen)
  useLayoutEffect(() => {
    if (wasPanelOpen.current === isPanelOpen) return
    wasPanelOpen.current = isPanelOpen
    // On wider windows both parts stay visible, so the focus can remain where it is.
    if (window.innerWidth > TWO_STEP_MAX_WIDTH) return
    // The element that had the focus is now hidden.
    const selector = isPanelOpen ? '.settings-back' : '.settings-sections > [aria-current="true"]'
    // The parent of the panel is the shell, which contains the list as well. Moving either part
    // out of it would break this lookup.
    panel.current?.parentElement?.querySelector<HTMLElement>(selector)?.focus()
  }, [isPanelOpen])
  // Handles the modal's own request to close. On a narrow window with an open panel, the first
  // request leads back to the list and the next one closes the dialog. The close buttons skip this
  // and call onClose directly.
  const goBack = () => {
    if (isPanelOpen && window.innerWidth <= TWO_STEP_MAX_WIDTH) setPanelOpen(false)
    else onClose()
  }
  // The list and the section have an entry in the browser's history each.
  useCloseLayerOnBack(isPanelOpen && window.innerWidth <= TWO_STEP_MAX_WIDTH, () => setPanelOpen(false))

  // Creates the elements of all panels on each render, but only the current one is placed in the
  // dialog. The others aren't mounted, so their hooks and effects don't run.
  const panels: Record<SectionKey, ReactNode> = {
    account: account?.panel ?? <SampleAccountSettings onSignIn={props.onSignIn} />,
    appearance: <AppearanceSettings style={style} onStyle={props.onStyle} />,
    reading: <ReadingSettings scopeOverride={scopeOverride} />,
    writing: (
      <WritingSettings
        undoSend={undoSend}
        onOpen={(kind, senderId) => setSubDialog({ kind, senderId })}
        onSwitch={showMailboxes}
      />
    ),
    privacy: <PrivacySettings scopeOverride={scopeOverride} initialDomain={props.initialDomain} />,
    notifications: account?.notifications ?? <NotificationsSignedOut />,
    rules: <RulesSettings onOpen={(kind) => setSubDialog({ kind })} onSwitch={showMailboxes} />,
    folders: <FolderSettings onFolder={(folderId) => setSubDialog({ kind: 'folder', folderId })} />,
    transfer: <TransferSettings onImport={props.onImport} onExport={() => setSubDialog({ kind: 'export' })} />,
    desktop: desktop && <DesktopAppSettings app={desktop} onChange={setDesktop} />,
  }
  return (
    <Modal className="tavro-settings" labelledBy="settings-title" onClose={goBack}>
      <div className={isPanelOpen ? 'settings-shell drilled' : 'settings-shell'}>
        <SectionRail
          sections={sections}
          currentKey={current.key}
          summaries={summaries}
          onChoose={selectSection}
          onClose={onClose}
        />
        <section ref={panel} className="settings-panel scroller" aria-labelledby="settings-panel-title">
          <header>
            <IconButton
              name="arrow-left"
              label="All settings"
              className="settings-back"
              onClick={() => setPanelOpen(false)}
            />
            <span className="settings-head-icon">
              <Icon name={current.icon} />
            </span>
            <h2 id="settings-panel-title">{current.label}</h2>
            <IconButton name="x" label="Close settings" className="settings-close" onClick={onClose} />
          </header>
          {panels[current.key]}
        </section>
      </div>
      {subDialog && <SubDialogContent {...subDialog} onClose={() => setSubDialog(null)} />}
    </Modal>
  )
}

/**
 * Takes the place of the notifications panel while no account is passed to the dialog.
 */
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

/**
 * Chooses the dialog by its kind. The last return serves both sender kinds, so a new kind needs
 * its own branch above it. Rules and replies render nothing if the current source doesn't provide
 * them.
 */
function SubDialogContent({ kind, folderId, senderId, onClose }: SubDialog & { onClose(): void }) {
  const { rules, automaticReplies, accountName } = useSource()
  // This account comes from the workspace and isn't the account prop of SettingsDialog.
  const { account } = useWorkspace()
  /** The summary of rules and replies may be outdated. */
  const closeAndReload = () => {
    onClose()
    account.reload()
  }
  if (kind === 'folder') return <FolderDialog initialFolder={folderId} onClose={onClose} />
  if (kind === 'rules') return rules && <MailRulesDialog source={rules} onClose={closeAndReload} />
  if (kind === 'replies')
    return (
      automaticReplies && (
        <AutomaticReplyDialog source={automaticReplies} accountName={accountName} onClose={closeAndReload} />
      )
    )
  if (kind === 'export') return <MailBackupDialog onClose={onClose} />
  if (kind === 'templates') return <AccountTemplates onClose={onClose} />
  return <SenderSettingsDialog senderId={senderId} startAdding={kind === 'add-sender'} onClose={onClose} />
}

interface SectionRailProps {
  sections: SettingsSection[]
  currentKey: SectionKey
  summaries: Record<SectionKey, string>
  onChoose(key: SectionKey): void
  onClose(): void
}

/**
 * The search text is kept here and narrows the list alone: the open panel stays, even if its
 * section doesn't match. Since the list remains mounted, the text also survives choosing a
 * section.
 */
function SectionRail({ sections, currentKey, summaries, onChoose, onClose }: SectionRailProps) {
  const [search, setSearch] = useState('')
  const matches = matchingSections(sections, search)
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
      {matches.length > 0 ? (
        <div className="settings-sections">
          {matches.map((section) => (
            <SectionButton
              key={section.key}
              section={section}
              summary={summaries[section.key]}
              isCurrent={section.key === currentKey}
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
  isCurrent: boolean
}

/**
 * SettingsDialog finds the current button by its aria-current attribute, as a direct child of the
 * list, to focus it when the panel closes. Wrapping the button or changing the attribute would
 * break that.
 */
function SectionButton({ section, summary, isCurrent, onChoose }: SectionButtonProps) {
  return (
    <button type="button" aria-current={isCurrent} onClick={() => onChoose(section.key)}>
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

/** Refreshes the account's data when the dialog opens, and closes the dialog when the mailbox is signed out. */
function useAccountLifecycle(account: AccountSettings | undefined, onClose: () => void): void {
  // Effect events call the latest callbacks without being dependencies. Otherwise, a new function
  // from the parent on each render would have to run the effects again.
  const onOpen = useEffectEvent(() => account?.onOpen())
  const onSignedOut = useEffectEvent(onClose)
  const isSignedIn = account !== undefined
  const wasSignedIn = useRef(isSignedIn)
  // Runs on mount, with the account of that moment. A mailbox that signs in later doesn't trigger
  // it. "void" makes sure that React gets no return value to use as a cleanup function.
  useEffect(() => void onOpen(), [])
  useEffect(() => {
    // Closes on the change from signed in to signed out, not on the signed-out state itself.
    // Otherwise, the dialog could not be opened with the sample account. A change from false to
    // true just updates the ref.
    if (wasSignedIn.current && !isSignedIn) onSignedOut()
    wasSignedIn.current = isSignedIn
  }, [isSignedIn])
}
