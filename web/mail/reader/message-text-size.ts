import { storedPreference, useStoredPreference } from '../../ui/stored-preference.ts'

export const MESSAGE_TEXT_SIZES = [
  { value: 0.9, label: 'Small' },
  { value: 1, label: 'Default' },
  { value: 1.15, label: 'Large' },
  { value: 1.3, label: 'Larger' },
] as const

type MessageTextSize = (typeof MESSAGE_TEXT_SIZES)[number]['value']

const messageTextSize = storedPreference<MessageTextSize>(
  'tavro.message-text-size.v1',
  (stored) => MESSAGE_TEXT_SIZES.find(({ value }) => String(value) === stored)?.value ?? 1,
  'tavro-message-text-size-changed',
)

/** Returns the size and a function that changes it. That returns false if the browser could not store it. */
export function useMessageTextSize() {
  return [useStoredPreference(messageTextSize), messageTextSize.write] as const
}
