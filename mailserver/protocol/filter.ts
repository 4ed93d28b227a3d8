import { MethodError } from '../../server/jmap-host/errors.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'

export type Test<Item> = (item: Item) => boolean

/** The filter conditions of a type. Each one creates a test from its value in the filter. */
export type Conditions<Item> = Record<string, (value: never) => Test<Item>>

/** Creates one test for a whole filter. All conditions of a filter object must match. */
export function compileFilter<Item>(filter: JsonObject | null | undefined, conditions: Conditions<Item>): Test<Item> {
  if (!filter) return () => true
  if (!('operator' in filter)) {
    const tests = Object.entries(filter).map(([name, value]) => {
      const condition = Object.hasOwn(conditions, name) ? conditions[name] : undefined
      if (!condition) throw new MethodError('unsupportedFilter', `Unknown filter ${name}.`)
      return condition(value as never)
    })
    return (item) => tests.every((test) => test(item))
  }
  const operands = Array.isArray(filter.conditions) ? filter.conditions.filter(isObject) : []
  const tests = operands.map((operand) => compileFilter(operand, conditions))
  if (filter.operator === 'AND') return (item) => tests.every((test) => test(item))
  if (filter.operator === 'OR') return (item) => tests.some((test) => test(item))
  if (filter.operator === 'NOT') return (item) => !tests.some((test) => test(item))
  throw new MethodError('unsupportedFilter', `Unknown operator ${String(filter.operator)}.`)
}
