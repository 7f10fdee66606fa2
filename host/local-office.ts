import { editorText, workbookToXlsx } from './channels/office.ts';
import { parseMultipartFields } from './multipart.ts';
import { byteCaps, toBoundedBuffer, ValidationError } from './validation.ts';

const xlsxType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';

/** Answers the spreadsheet component, which saves by posting its workbook as a form and expects the file. */
export async function saveLocalSpreadsheet(request: Request): Promise<Response> {
  if (request.method !== 'POST' || !new URL(request.url).pathname.endsWith('/save')) {
    return new Response('Not found', { status: 404 });
  }
  try {
    const body = toBoundedBuffer(new Uint8Array(await request.arrayBuffer()), 'body', {
      maxBytes: byteCaps.office
    });
    const { json } = parseMultipartFields(body, request.headers.get('content-type') ?? '');
    const result = await workbookToXlsx(editorText(json, 'json'));
    return result.Success
      ? new Response(result.Buffer as Uint8Array<ArrayBuffer>, { headers: { 'content-type': xlsxType } })
      : Response.json({ error: result.Message, code: result.ErrorCode }, { status: 422 });
  } catch (error) {
    if (!(error instanceof ValidationError)) throw error;
    return Response.json({ error: error.message, code: 'INVALID_INPUT' }, { status: 400 });
  }
}
