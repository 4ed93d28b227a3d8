/*
 * Shows four reading options and stores each change as soon as it is made. The values come from
 * useReadingPreference for one scope, and each control passes its new value to the matching write
 * function. The result of that write goes to showResult, which shows or hides a single alert
 * shared by all four controls.
 */
import { useState } from 'react'
import { Alert } from '../../ui/Alert.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsSelectRow, SettingsSwitchRow } from '../../ui/SettingsRow.tsx'
import { preferenceScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import {
  readMarkReadDelay,
  readOpenNextAfterMove,
  readPreferPlainText,
  readQuickReplyEnabled,
  useReadingPreference,
  writeMarkReadDelay,
  writeOpenNextAfterMove,
  writePreferPlainText,
  writeQuickReplyEnabled,
} from '../reading-preferences.ts'

/**
 * The value is the delay in seconds, except that -1 stands for never. The change handler converts
 * the chosen value with Number, so '5' and 5 are both stored as 5.
 */
const DELAYS = [
  { value: 0, label: 'Immediately' },
  { value: 2, label: 'After 2 seconds' },
  { value: 5, label: 'After 5 seconds' },
  { value: -1, label: 'Never' },
]
/**
 * The preference itself is a boolean. True is shown as 'next' and false as 'none', and the change
 * handler turns the choice back with value === 'next'.
 */
const AFTER_MOVE = [
  { value: 'none', label: 'Select nothing' },
  { value: 'next', label: 'Move to next message' },
]

export function ReadingSettings({ scopeOverride }: { scopeOverride?: string }) {
  const ownScope = preferenceScope(useSource())
  // An empty override counts as absent, so the scope of the current source applies then too.
  const scope = scopeOverride || ownScope
  const delay = useReadingPreference(readMarkReadDelay, scope)
  const openNext = useReadingPreference(readOpenNextAfterMove, scope)
  const preferPlainText = useReadingPreference(readPreferPlainText, scope)
  const quick = useReadingPreference(readQuickReplyEnabled, scope)
  const [saveFailed, setSaveFailed] = useState(false)
  // The alert reflects only the latest write. A successful change to one option also clears the
  // error left by another.
  const showResult = (isSaved: boolean) => setSaveFailed(!isSaved)

  return (
    <>
      <SettingsBlock title="Opening mail" scope="device">
        <SettingsSelectRow
          label="Mark as read"
          note="Leaving before the delay keeps it unread. Messages you mark unread stay unread."
          value={delay}
          options={DELAYS}
          onChange={(value) => showResult(writeMarkReadDelay(scope, Number(value)))}
        />
        <SettingsSelectRow
          label="After archiving, deleting, or moving"
          note="What opens when the open message leaves the list"
          value={openNext ? 'next' : 'none'}
          options={AFTER_MOVE}
          onChange={(value) => showResult(writeOpenNextAfterMove(scope, value === 'next'))}
        />
      </SettingsBlock>
      <SettingsBlock title="Message view" scope="device">
        <SettingsSwitchRow
          label="Prefer plain text"
          note="Show the text version when a message has one"
          checked={preferPlainText}
          onChange={(on) => showResult(writePreferPlainText(scope, on))}
        />
        <SettingsSwitchRow
          label="Quick reply box"
          note="Type a reply under the open message. Send still uses your signature and the usual checks."
          checked={quick}
          onChange={(on) => showResult(writeQuickReplyEnabled(scope, on))}
        />
      </SettingsBlock>
      {saveFailed && <Alert className="settings-error">This browser could not save the reading preference.</Alert>}
    </>
  )
}
