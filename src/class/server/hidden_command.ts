/**
 * What a shell is called with to run the script that it finds at descriptor 3. Called with the script itself, it would
 * show that to whoever lists the processes of the machine, with the secrets in it. The input stays the script's own.
 */
export const FROM_DESCRIPTOR = 'eval "exec 3<&-; $(cat <&3)"';
