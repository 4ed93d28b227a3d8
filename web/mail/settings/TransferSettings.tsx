/*
 * Offers the import and export of mail, each only if at least one account supports it. The buttons
 * just call the parent, and both are disabled while the workspace is busy.
 */
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow } from '../../ui/SettingsRow.tsx'
import { accountSources } from '../../workspace/account.ts'
import { useBusy, useSource } from '../../workspace/use-workspace.ts'

interface TransferSettingsProps {
  onImport(): void
  onExport(): void
}

/** Opens the import and export of mail. */
export function TransferSettings({ onImport, onExport }: TransferSettingsProps) {
  // All accounts of the source are checked, not only the first. If one of three has mailImport,
  // the import block is shown, but without an exportScope in any of them there is no export block.
  const sources = accountSources(useSource())
  const busy = useBusy()
  return (
    <>
      {sources.some(({ mailImport }) => mailImport) && (
        <SettingsBlock title="Import" scope="server">
          <SettingsRow label="Import mail" note="From .eml or .mbox files, or a Tavro backup">
            <button type="button" disabled={busy} onClick={onImport}>
              Import mail
            </button>
          </SettingsRow>
        </SettingsBlock>
      )}
      {sources.some(({ exportScope }) => exportScope) && (
        <SettingsBlock title="Export" scope="device">
          <SettingsRow label="Export mail" note="Save a folder or the whole account as a backup file">
            <button type="button" disabled={busy} onClick={onExport}>
              Export mail
            </button>
          </SettingsRow>
        </SettingsBlock>
      )}
    </>
  )
}
