/** What a card reader's driver offers: sends one command and answers the card's response. */
type SmartCardReader = {
  transmit(command: Buffer, maxResponseLength: number, protocol: number): Promise<Buffer>;
};

const blockLength = 0xff;

/** Reads the selected file of a card, block by block, and answers it in hex. */
export async function readSmartCardCertificate(reader: SmartCardReader, protocol: number): Promise<string> {
  try {
    const blocks: Buffer[] = [];
    let isComplete = false;
    while (!isComplete) {
      const { data, endsHere } = await readBlock(reader, protocol, blocks.length * blockLength);
      blocks.push(data);
      isComplete = endsHere || data.length < blockLength;
    }
    const certificate = Buffer.concat(blocks).toString('hex');
    console.log('Full certificate read:', certificate);
    return certificate;
  } catch (error) {
    console.error('Error during certificate reading:', error);
    throw error;
  }
}

async function readBlock(reader: SmartCardReader, protocol: number, offset: number) {
  const readBinary = Buffer.from([0x00, 0xb0, offset >> 8, offset & 0xff, blockLength]);
  const response = await reader.transmit(readBinary, blockLength + 3, protocol).catch((error) => {
    throw new Error(`Transmission Error: ${error}`);
  });
  const [high = 0, low = 0] = response.subarray(-2);
  const status = (high << 8) | low;
  // 0x6282: the file ended before the block did.
  if (status !== 0x9000 && status !== 0x6282) {
    throw new Error(`Smart Card Error: SW1=${high.toString(16)}, SW2=${low.toString(16)}`);
  }
  return { data: response.subarray(0, -2), endsHere: status === 0x6282 };
}
