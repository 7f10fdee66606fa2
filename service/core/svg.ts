import sharp from 'sharp';

const operation = ['VipsForeignLoadSvg'];

/**
 * An SVG can keep a processor busy for hours, and nothing ends that but the end of the process. In this one nobody's is
 * drawn but our own; `drawSvg` draws strangers' in a process of its own.
 */
export const refuseSvg = () => sharp.block({ operation });
export const allowSvg = () => sharp.unblock({ operation });
