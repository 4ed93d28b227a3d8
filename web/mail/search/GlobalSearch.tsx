/*
 * Connects the search field to the mail state. Typed text is held locally and reaches the query
 * shortly after it is drawn, or at once on Enter or on leaving the field.
 */
import { IconButton } from '../../ui/IconButton.tsx'
import { SearchField } from '../../ui/SearchField.tsx'
import { useMail } from '../use-mail.ts'
import { useTypedText } from './use-typed-text.ts'

/** The search field. With `onOptions`, it has a button for the search options. */
export function GlobalSearch({ onOptions }: { onOptions?: () => void }) {
  const input = useMail((mail) => mail.searchInput)
  const query = useMail((mail) => mail.query)
  const setQuery = useMail((mail) => mail.setQuery)
  const searchNow = useMail((mail) => mail.searchNow)
  const searching = useMail((mail) => mail.searching)
  const { text, type, passOn } = useTypedText(query, setQuery)
  // The text must be passed on first. Otherwise, the search could start while the last keys are
  // still held back in the field.
  const search = () => {
    passOn()
    searchNow()
  }
  return (
    <SearchField
      label="Search all mail"
      inputRef={input}
      value={text}
      onChange={type}
      onEnter={search}
      onLeave={passOn}
    >
      {onOptions && (
        <IconButton
          name="settings-2"
          label="Search options"
          className={searching ? 'has-search' : ''}
          onClick={onOptions}
        />
      )}
    </SearchField>
  )
}
