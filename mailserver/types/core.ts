/*
 * Answers Core/echo with the same arguments object that it was given.
 */
import type { DataType } from '../protocol/context.ts'

export const core: DataType = {
  name: 'Core',
  methods: { echo: (args) => args },
}
