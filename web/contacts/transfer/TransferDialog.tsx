/*
 * Shows either the import or the export dialog and lets the user switch between them. The chosen
 * direction is kept here, while the control that changes it is handed down as a function, so the
 * current dialog decides where it appears and when it is disabled.
 */
import { useState } from 'react'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { useStore } from '../../lib/use-store.ts'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { useContacts } from '../use-contacts.ts'
import { ExportDialog } from './ExportDialog.tsx'
import { ImportDialog } from './ImportDialog.tsx'

interface TransferDialogProps {
  /** The contacts that are preselected for the export. */
  selection?: ContactSummary[]
  /** Whether an import is running in the background, so that no other can be started. */
  isImportRunning?: boolean
  onClose(): void
}

type Direction = 'import' | 'export'

const DIRECTIONS = [
  { value: 'import', label: 'Import' },
  { value: 'export', label: 'Export' },
] as const

/** Imports and exports contacts. */
export function TransferDialog({ selection = [], isImportRunning = false, onClose }: TransferDialogProps) {
  const contacts = useContacts()
  const canImport = useStore(contacts, () => contacts.mayAdd) && !isImportRunning
  // Evaluated only on the first render: with three contacts selected, the dialog opens on export
  // even if importing is possible. A later change of canImport hides or shows the control but
  // doesn't switch the direction.
  const [direction, setDirection] = useState<Direction>(canImport && selection.length === 0 ? 'import' : 'export')
  const directionControl = (busy: boolean) =>
    canImport && (
      <SegmentedControl<Direction>
        label="Transfer direction"
        options={DIRECTIONS}
        value={direction}
        disabled={busy}
        onChange={setDirection}
      />
    )
  if (direction === 'import') return <ImportDialog direction={directionControl} onClose={onClose} />
  return <ExportDialog selection={selection} direction={directionControl} onClose={onClose} />
}
