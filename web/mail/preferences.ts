/*
 * Defines the choices for the layout of the mail section and creates a stored preference for each
 * setting. A preference pairs a storage key with a rule that decides what a read returns if the
 * stored text is missing or invalid.
 */
import { onByDefault, oneOf, storedPreference } from '../ui/stored-preference.ts'

export type ReadingLayout = 'side' | 'below' | 'list'
export type ListDensity = 'compact' | 'cozy' | 'roomy'

interface Option<Value> {
  value: Value
  label: string
  note: string
}

/**
 * The type rejects unknown values but not a missing one, so a new layout has to be added here by
 * hand as well as to the `oneOf` list below.
 */
export const READING_LAYOUT_OPTIONS: Option<ReadingLayout>[] = [
  { value: 'side', label: 'Reading pane on the right', note: 'List and message side by side' },
  { value: 'below', label: 'Reading pane below', note: 'Wide list on top, message underneath' },
  { value: 'list', label: 'List only', note: 'Messages open over the list' },
]

export const LIST_DENSITY_OPTIONS: Option<ListDensity>[] = [
  { value: 'compact', label: 'Compact', note: 'One line per message' },
  { value: 'cozy', label: 'Cozy', note: 'Sender and subject' },
  { value: 'roomy', label: 'Roomy', note: 'Adds a line of preview' },
]

/**
 * A stored `wide` is not in the list, so it is read as the second argument, `side`.
 */
export const readingLayout = storedPreference<ReadingLayout>(
  'tavro.reading-layout.v1',
  oneOf(['side', 'below', 'list'], 'side'),
  'tavro-reading-layout-changed',
)

export const listDensity = storedPreference<ListDensity>(
  'tavro.list-density.v1',
  oneOf(['compact', 'cozy', 'roomy'], 'cozy'),
  'tavro-list-density-changed',
)

export const conversationGrouping = storedPreference(
  'tavro.conversation-grouping.v1',
  onByDefault,
  'tavro-conversation-grouping-changed',
)

/** Whether tags are shown in the message list. */
export const messageListTags = storedPreference('tavro.message-list-tags.v1', onByDefault)

/** Whether tags are shown at all. */
export const messageTags = storedPreference('tavro.message-tags.v1', onByDefault)
