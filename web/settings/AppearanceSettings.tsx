/*
 * Renders the settings for the look of the app: workspace style, reading layout, tags and message
 * list. The style is owned by the parent and goes back to it through onStyle. The other blocks
 * read their values from preference hooks, write a change straight away, and pass the boolean
 * result of the write up through onStored. AppearanceSettings turns those results into one shared
 * alert below the blocks.
 */
import { useState } from 'react'
import {
  conversationGrouping,
  LIST_DENSITY_OPTIONS,
  listDensity,
  messageListTags,
  messageTags,
  READING_LAYOUT_OPTIONS,
  readingLayout,
} from '../mail/preferences.ts'
import { MESSAGE_TEXT_SIZES, useMessageTextSize } from '../mail/reader/message-text-size.ts'
import { Alert } from '../ui/Alert.tsx'
import { SegmentedControl } from '../ui/SegmentedControl.tsx'
import { SettingsBlock } from '../ui/SettingsBlock.tsx'
import { SettingsRow, SettingsSwitchRow } from '../ui/SettingsRow.tsx'
import { useStoredPreference } from '../ui/stored-preference.ts'
import { WORKSPACE_STYLE_TITLES, WORKSPACE_STYLES, type WorkspaceStyle } from '../ui/workspace-styles.ts'
import { useSource } from '../workspace/use-workspace.ts'
import './appearance-settings.css'

interface AppearanceSettingsProps {
  style: WorkspaceStyle
  onStyle(style: WorkspaceStyle): void
}

/**
 * The values are the booleans of the grouping preference itself, so a chosen option can be written
 * without conversion.
 */
const GROUPINGS = [
  { value: true, label: 'Conversations' },
  { value: false, label: 'Single messages' },
]

export function AppearanceSettings({ style, onStyle }: AppearanceSettingsProps) {
  // One flag serves all blocks and reflects the latest write: if saving the density fails and
  // saving the layout then succeeds, the alert disappears.
  const [isUnsaved, setUnsaved] = useState(false)
  const handleStored = (isStored: boolean) => setUnsaved(!isStored)
  return (
    <>
      <StyleChoice style={style} onStyle={onStyle} />
      <LayoutChoice onStored={handleStored} />
      <TagVisibility onStored={handleStored} />
      <MessageListSettings onStored={handleStored} />
      {isUnsaved && (
        <Alert className="settings-error">This browser could not save that setting. It applies until you reload.</Alert>
      )}
    </>
  )
}

/**
 * Keeps no state: the pressed button follows the style prop, so a click has no visible effect
 * until the parent passes the new style. onStyle returns nothing, which is why this block doesn't
 * report to onStored.
 */
function StyleChoice({ style, onStyle }: AppearanceSettingsProps) {
  return (
    <SettingsBlock title="Workspace style" scope="device">
      <div className="settings-styles" role="group" aria-label="Workspace style">
        {WORKSPACE_STYLES.map((id) => (
          <button key={id} type="button" aria-pressed={id === style} onClick={() => onStyle(id)}>
            <span className={`settings-swatch swatch-${id}`}>
              <i />
            </span>
            {WORKSPACE_STYLE_TITLES[id]}
          </button>
        ))}
      </div>
    </SettingsBlock>
  )
}

interface ChoiceProps {
  /** Called after each change. `isStored` is false if the browser could not store it. */
  onStored(isStored: boolean): void
}

/**
 * The pressed button follows the preference hook instead of local state. A click writes the value
 * first, and the result of that write decides whether the alert is shown.
 */
function LayoutChoice({ onStored }: ChoiceProps) {
  const layout = useStoredPreference(readingLayout)
  return (
    <SettingsBlock title="Reading layout" scope="device">
      <div className="settings-layouts" role="group" aria-label="Reading layout">
        {READING_LAYOUT_OPTIONS.map(({ value, label }) => (
          <button
            key={value}
            type="button"
            aria-pressed={value === layout}
            onClick={() => onStored(readingLayout.write(value))}
          >
            <span className={`settings-glyph glyph-${value}`}>
              <i />
              <i />
            </span>
            {label}
          </button>
        ))}
      </div>
      <p className="settings-note">Applies on wider screens. Phones always show one pane at a time.</p>
    </SettingsBlock>
  )
}

/**
 * The two switches depend on each other. While all tags are hidden, the list switch is disabled
 * but keeps showing its own preference, which hiding doesn't overwrite. The earlier choice
 * therefore applies again once tags are shown.
 */
function TagVisibility({ onStored }: ChoiceProps) {
  const areListTagsVisible = useStoredPreference(messageListTags)
  // This preference is true when tags are visible, while its switch says "Hide". The value is
  // inverted both ways: a preference of true shows the switch as off, and turning it on writes
  // false.
  const areTagsVisible = useStoredPreference(messageTags)
  return (
    <SettingsBlock title="Tag visibility" scope="device">
      <SettingsSwitchRow
        label="Show tags in message list"
        note="Display colored tags at the edge of each row"
        checked={areListTagsVisible}
        disabled={!areTagsVisible}
        onChange={(isShown) => onStored(messageListTags.write(isShown))}
      />
      <SettingsSwitchRow
        label="Hide all tags"
        note="Hide tags in the message list, opened messages, and sidebar"
        checked={!areTagsVisible}
        onChange={(isHidden) => onStored(messageTags.write(!isHidden))}
      />
    </SettingsBlock>
  )
}

/**
 * The grouping row appears in live mode alone, but its preference is read in every mode, because
 * hooks must run in the same order on each render.
 */
function MessageListSettings({ onStored }: ChoiceProps) {
  const isLive = useSource().mode === 'live'
  const density = useStoredPreference(listDensity)
  const isGrouped = useStoredPreference(conversationGrouping)
  // The text size has a hook of its own instead of a preference object. Its setter also returns a
  // result for onStored, so a failed save shows the same alert.
  const [textSize, setTextSize] = useMessageTextSize()
  return (
    <SettingsBlock title="Message list" scope="device">
      {isLive && (
        <SettingsRow label="Group by">
          <SegmentedControl
            label="Group by"
            options={GROUPINGS}
            value={isGrouped}
            onChange={(value) => onStored(conversationGrouping.write(value))}
          />
        </SettingsRow>
      )}
      <SettingsRow label="Density" note="Also in the list header">
        <SegmentedControl
          label="Density"
          options={LIST_DENSITY_OPTIONS}
          value={density}
          onChange={(value) => onStored(listDensity.write(value))}
        />
      </SettingsRow>
      <SettingsRow label="Message text size">
        <SegmentedControl
          label="Message text size"
          options={MESSAGE_TEXT_SIZES}
          value={textSize}
          onChange={(value) => onStored(setTextSize(value))}
        />
      </SettingsRow>
    </SettingsBlock>
  )
}
