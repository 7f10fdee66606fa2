import { LexerTreeBuilder, NumberValueObject, type IFunctionService } from '@univerjs/preset-sheets-core';
import { functionNamed } from './functions.ts';
import './formats.ts';
import './lookups.ts';
import './reading.ts';
import './writing.ts';
// These come last: one looks at the values that formulas name, and the other one decides whether there is a result.
import './own-results.ts';
import './large-ranges.ts';

/** Here the library learns to calculate as all programs do that open the same file. */

/** It would make -4 of -5. */
functionNamed('TRUNC').calculate = function (value, places = NumberValueObject.create(0)) {
  return functionNamed('ROUNDDOWN').calculate.call(this, value, places);
};

const negatedName =
  /"(?:[^"]|"")*"|'(?:[^']|'')*'|(?<=[=(,*/^&<>+-])-(?<name>[\p{L}_][\p{L}\p{N}_.]*)(?![\p{L}\p{N}_.(!:[])/gu;
const { treeBuilder } = LexerTreeBuilder.prototype;

/** Behind a minus it finds no name. */
LexerTreeBuilder.prototype.treeBuilder = function (this: LexerTreeBuilder, formula, ...rest) {
  const apart = formula.replace(negatedName, (whole, name?: string) => (name ? `(0-${name})` : whole));
  return treeBuilder.call(this, rest[1] ? apart : formula, ...rest);
};

/** Of the range that is chosen in "=SUM(IF(A1=1,B1:B9,C1:C9))" it would take a single cell. */
export function gatherRanges(functions: IFunctionService) {
  for (const name of ['SUM', 'AVERAGE', 'COUNT', 'COUNTA', 'MIN', 'MAX', 'PRODUCT']) {
    const gathering = functions.getExecutor(name);
    if (gathering)
      gathering.lazyIfReferenceArrayArgumentIndexes = Array.from(
        { length: gathering.maxParams },
        (_, place) => place
      );
  }
}
