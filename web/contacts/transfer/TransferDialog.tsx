import { useState } from 'react'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { useStore } from '../../lib/use-store.ts'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { useContacts } from '../use-contacts.ts'
import { ExportDialog } from './ExportDialog.tsx'
import { ImportDialog } from './ImportDialog.tsx'

interface TransferDialogProps {
  /** The contacts to export first. */
  selection?: ContactSummary[]
  /** One import goes on already. */
  besideImport?: boolean
  onClose(): void
}

type Direction = 'import' | 'export'

const DIRECTIONS = [
  { value: 'import', label: 'Import' },
  { value: 'export', label: 'Export' },
] as const

/** Brings contacts in from a file, or takes them out as one. */
export function TransferDialog({ selection = [], besideImport = false, onClose }: TransferDialogProps) {
  const contacts = useContacts()
  const importing = useStore(contacts, () => contacts.mayAdd) && !besideImport
  const [direction, setDirection] = useState<Direction>(importing && selection.length === 0 ? 'import' : 'export')
  const choice = (busy: boolean) =>
    importing && (
      <SegmentedControl<Direction>
        label="Transfer direction"
        options={DIRECTIONS}
        value={direction}
        disabled={busy}
        onChange={setDirection}
      />
    )
  if (direction === 'import') return <ImportDialog direction={choice} onClose={onClose} />
  return <ExportDialog selection={selection} direction={choice} onClose={onClose} />
}
