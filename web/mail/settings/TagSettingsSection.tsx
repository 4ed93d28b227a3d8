/*
 * Shows the tags of one account and, if there are several accounts, a select to choose which. The
 * chosen scope is used both for the sync state here and for TagSyncSettings, whose key is the
 * scope, so switching accounts discards a half-finished edit. The button for the full tag editor
 * appears only for the scope of the current source.
 */
import { useState } from 'react'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow, SettingsSelectRow } from '../../ui/SettingsRow.tsx'
import { accountSources } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { tagScope, useAccountTags } from '../tags/use-tags.ts'
import { useMail } from '../use-mail.ts'
import { TagSyncSettings } from './TagSyncSettings.tsx'

/** The tags of an account, which can be renamed and recolored here. */
export function TagSettingsSection() {
  const source = useSource()
  const ownScope = tagScope(source)
  const accounts = accountSources(source)
  const editTags = useMail((mail) => mail.editTags)
  const [selectedScope, setSelectedScope] = useState(ownScope)
  // The selected account can disappear from the list while this is open. The scope then falls back
  // to the own one instead of pointing to an account that is no longer offered.
  const scope = accounts.some(({ draftScope }) => draftScope === selectedScope) ? selectedScope : ownScope
  const { state } = useAccountTags(scope)
  return (
    <SettingsBlock title="Message tags" scope={state.mode === 'synced' ? 'server' : 'device'}>
      {accounts.length > 1 && (
        <SettingsSelectRow
          label="Tag account"
          value={scope}
          options={accounts.map(({ draftScope, accountName }) => ({ value: draftScope, label: accountName }))}
          disabled={state.busy}
          onChange={setSelectedScope}
        />
      )}
      <TagSyncSettings key={scope} scope={scope} />
      {scope === ownScope && (
        <SettingsRow label="Tag management" note="Create tags, organize groups, or change sync">
          <button type="button" onClick={() => editTags()}>
            Edit tags
          </button>
        </SettingsRow>
      )}
    </SettingsBlock>
  )
}
