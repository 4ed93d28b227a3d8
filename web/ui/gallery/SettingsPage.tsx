/*
 * Shows a settings dialog opened at its Appearance section, with a rail of sections on one side
 * and the panel on the other. Two controls, the density and the tag switch, work on local state,
 * so they can be tried but change nothing outside and start afresh when the page is mounted again.
 * The rest is constant, except for the pressed workspace style, which is read from the document's
 * body. The body's attribute has to be set before this renders, as the gallery's entry module
 * does.
 */
import { useState } from 'react'
import { Icon } from '../Icon.tsx'
import { IconButton } from '../IconButton.tsx'
import { SegmentedControl } from '../SegmentedControl.tsx'
import { SettingsBlock } from '../SettingsBlock.tsx'
import { SettingsRow, SettingsSelectRow, SettingsSwitchRow } from '../SettingsRow.tsx'
import { WORKSPACE_STYLES } from '../workspace-styles.ts'

export function SettingsPage() {
  // Starts as "cozy" even if the URL asks for another density. The page's own density is the
  // body's `data-density`, which this state neither reads nor writes.
  const [density, setDensity] = useState('cozy')
  // Moves only the switch itself. No message list is connected to it.
  const [tags, setTags] = useState(true)
  // The current section is found by its label, so renaming "Appearance" in the array means
  // renaming it in the comparison too. A style is pressed if its name equals `data-concept` on the
  // body: with `look=vector` in the URL, that is the style named "vector", if the list has it.
  // Names also become class names, so "side" is drawn by `glyph-side`. The select has a single
  // option and an empty `onChange`, so its value stays "2".
  return (
    <dialog
      ref={(dialog) => {
        // This callback is a new function at each render, so React calls it again whenever the
        // state changes, first with null for the old one and then with the dialog. The check for
        // `open` limits `showModal` to the first time. The `open` attribute alone wouldn't do,
        // since it shows a dialog that isn't modal, without a backdrop and with the page behind it
        // still usable.
        if (dialog && !dialog.open) dialog.showModal()
      }}
      className="tavro-settings"
    >
      <div className="settings-shell drilled">
        <nav className="settings-rail" aria-label="Settings sections">
          <header>
            <h2 id="settings-title">Settings</h2>
            <IconButton name="x" label="Close settings" className="settings-close settings-close-rail" />
          </header>
          <div className="settings-search">
            <Icon name="search" />
            <input type="search" placeholder="Find a setting" aria-label="Find a setting" />
          </div>
          <div className="settings-sections">
            {[
              ['circle-user', 'Account', 'Elin Vale'],
              ['palette', 'Appearance', 'Lucent, cozy'],
              ['book-open', 'Reading', 'Mark read after 2 s'],
              ['pen-line', 'Writing', 'Undo send 10 s'],
              ['shield', 'Privacy', 'Remote images, allowed domains'],
              ['bell', 'Notifications', 'Alerts and sounds'],
            ].map(([icon, label, summary]) => (
              <button key={label} type="button" aria-current={label === 'Appearance'}>
                <span className="settings-section-icon">
                  <Icon name={icon!} />
                </span>
                <span className="settings-section-text">
                  <strong>{label}</strong>
                  <small>{summary}</small>
                </span>
                <Icon name="chevron-right" />
              </button>
            ))}
          </div>
        </nav>
        <section className="settings-panel" aria-labelledby="settings-panel-title">
          <header>
            <IconButton name="arrow-left" label="All settings" className="settings-back" />
            <span className="settings-head-icon">
              <Icon name="palette" />
            </span>
            <h2 id="settings-panel-title">Appearance</h2>
            <IconButton name="x" label="Close settings" className="settings-close" />
          </header>
          <SettingsBlock title="Workspace style" scope="device">
            <div className="settings-styles">
              {WORKSPACE_STYLES.map((look) => (
                <button key={look} type="button" aria-pressed={look === document.body.dataset.concept}>
                  <span className={`settings-swatch swatch-${look}`}>
                    <i />
                  </span>
                  {look}
                </button>
              ))}
            </div>
          </SettingsBlock>
          <SettingsBlock title="Reading layout" scope="device">
            <div className="settings-layouts">
              {['side', 'below', 'list'].map((layout) => (
                <button key={layout} type="button" aria-pressed={layout === 'side'}>
                  <span className={`settings-glyph glyph-${layout}`}>
                    <i />
                    <i />
                  </span>
                  {layout}
                </button>
              ))}
            </div>
          </SettingsBlock>
          <SettingsBlock title="Message list" scope="server">
            <SettingsSwitchRow
              label="Show tags in message list"
              note="Display colored tags at the edge of each row"
              checked={tags}
              onChange={setTags}
            />
            <SettingsRow label="Density" note="Also in the list header">
              <SegmentedControl
                label="Density"
                value={density}
                onChange={(value) => setDensity(value)}
                options={[
                  { value: 'compact', label: 'Compact' },
                  { value: 'cozy', label: 'Cozy' },
                  { value: 'roomy', label: 'Roomy' },
                ]}
              />
            </SettingsRow>
            <SettingsSelectRow
              label="Mark as read"
              note="Leaving before the delay keeps it unread."
              value="2"
              options={[{ value: '2', label: 'After 2 seconds' }]}
              onChange={() => {}}
            />
          </SettingsBlock>
        </section>
      </div>
    </dialog>
  )
}
