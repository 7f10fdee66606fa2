import { INTERCEPTOR_POINT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

/**
 * Rows that the file's own filter hides aren't meant by whoever deletes, pastes or fills what he sees, and partial sums
 * pass over them.
 */
export function useFilteredRows(injector: Injector) {
  injector.get(SheetInterceptorService).intercept(INTERCEPTOR_POINT.ROW_FILTERED, {
    handler: (isFiltered, { worksheet, row }, next) => {
      const { hd, custom } = worksheet.getRowManager().getRow(row) ?? {};
      return next(isFiltered || Boolean(hd && custom?.isFiltered));
    }
  });
}
